const MAX_SQL_LENGTH = 4000;

const FORBIDDEN_SQL_KEYWORD_RE =
  /\b(INSERT|UPDATE|DELETE|REPLACE|DROP|ALTER|CREATE|ATTACH|DETACH|PRAGMA|VACUUM|REINDEX|BEGIN|COMMIT|ROLLBACK|SAVEPOINT|RELEASE|EXPLAIN|LOAD_EXTENSION)\b/i;

/**
 * Returns the statement to run, which is a single query. The connection is read-only in any case; this guard is there
 * so that a model hears what is wrong, and cannot reach other files.
 */
export function validateReadOnlySql(sql: unknown): string {
  if (typeof sql !== 'string' || sql.includes('\0')) throw new Error('SQL 查询语句无效');
  const statement = sql.trim();
  if (!statement) throw new Error('SQL 查询语句不能为空');
  if (statement.length > MAX_SQL_LENGTH) throw new Error(`SQL 查询语句过长（上限 ${MAX_SQL_LENGTH} 字符）`);
  const bare = stripSqlLiteralsAndComments(statement).trim();
  if (!bare) throw new Error('SQL 查询语句不含有效可执行内容');
  if (/;\s*\S/.test(bare)) throw new Error('仅允许执行单条只读查询语句，禁止多语句分号拼接');
  if (!/^(SELECT|WITH)\b/i.test(bare)) throw new Error('只读 SQL 原语仅允许以 SELECT 或 WITH 开头的查询语句');
  const keyword = FORBIDDEN_SQL_KEYWORD_RE.exec(bare)?.[1];
  if (keyword) throw new Error(`安全策略已拦截禁止的 SQL 关键字: ${keyword.toUpperCase()}`);
  return statement.replace(/;\s*$/, '');
}

/** What begins with these characters ends with the others, and becomes the last. */
const SPANS: Record<string, { end: string; becomes: string; unclosed?: string }> = {
  '--': { end: '\n', becomes: ' ' },
  '/*': { end: '*/', becomes: ' ', unclosed: '块注释' },
  "'": { end: "'", becomes: " '' ", unclosed: '单引号字符串' },
  '"': { end: '"', becomes: ' ident ', unclosed: '标识符引号' },
  '`': { end: '`', becomes: ' ident ', unclosed: '标识符引号' },
  '[': { end: ']', becomes: ' ident ', unclosed: '方括号标识符' },
};

/** The statement without the texts in which any word may stand. */
function stripSqlLiteralsAndComments(sql: string): string {
  let bare = '';
  for (let at = 0; at < sql.length; ) {
    const begin = [sql.slice(at, at + 2), sql[at]!].find((opening) => Object.hasOwn(SPANS, opening));
    if (!begin) {
      bare += sql[at++];
      continue;
    }
    const { end, becomes, unclosed } = SPANS[begin]!;
    bare += becomes;
    at = sql.indexOf(end, at + begin.length);
    // A quote that is written twice belongs to the text.
    while (at >= 0 && '\'"`'.includes(end) && sql[at + 1] === end) at = sql.indexOf(end, at + 2);
    if (at < 0 && unclosed) throw new Error(`SQL 语句包含未闭合的${unclosed}`);
    if (at < 0) break;
    if (unclosed) at += end.length;
  }
  return bare;
}
