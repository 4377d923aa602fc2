import type { FileChange } from '#shared/records/assistant';

/** A file that the assistant has written. While `busy`, an answer is being written and nothing can be taken back. */
export function FileChangeDiffCard({ change }: { change: FileChange; busy?: boolean }) {
  return (
    <p>
      {change.relPath} +{change.addedLines} -{change.removedLines}
    </p>
  );
}
