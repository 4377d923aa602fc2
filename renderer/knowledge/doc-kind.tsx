/** Says whether a document is a short note or a whole book. */
export const DocKindTag = ({ kind }: { kind: string }) =>
  kind === 'note' ? <span className="tag is-success">技巧/卡片</span> : <span className="tag is-plain">长篇原著</span>;
