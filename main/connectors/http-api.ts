import { isPlainObject } from '#shared/values';
import { attempt } from '../attempt';
import { type Access, readBoundedResponseText, withHttpServer } from './http-exchange';
import { indentedJson, redactKnownSecret, wrapKbExternalData } from './outside-text';
import type { KbConnectorRecord } from './records';

const QUERY_PLACEHOLDER = '{{query}}';

export interface HttpApiQuery extends Access {
  query?: string;
  arguments?: Record<string, unknown>;
}

/** Sends a search text to a search service of the writer's. */
export async function queryHttpApiConnector(connector: KbConnectorRecord, params: HttpApiQuery): Promise<string> {
  const access = { ...params, refusal: 'HTTP 知识库接口请求失败' };
  return withHttpServer(connector, access, async (send, endpoint) => {
    const query = String(params.query ?? params.arguments?.query ?? '').trim();
    if (!query) throw new Error('调用 HTTP 知识库检索接口时必须提供 query 检索词');
    const headers = { Accept: 'application/json, text/plain;q=0.9' };
    const { body } =
      connector.method === 'POST'
        ? await send({
            method: 'POST',
            headers: { ...headers, 'Content-Type': 'application/json' },
            body: buildHttpApiBody(connector, query),
          })
        : await send({ headers }, withQuery(endpoint, paramNameOf(connector), query));
    const text = (await readBoundedResponseText(body)).trim();
    const shown = redactKnownSecret(indented(text), params.authToken);
    return wrapKbExternalData(`http-api:${connector.name}`, shown);
  });
}

/** The JSON that is sent: the writer's template with the search text in it. */
export function buildHttpApiBody(connector: KbConnectorRecord, query: string): string {
  const template = connector.bodyTemplateJson?.trim() ?? '';
  if (template.includes(QUERY_PLACEHOLDER)) return renderJsonQueryTemplate(template, query);
  const given = attempt(() => JSON.parse(template) as unknown);
  return JSON.stringify(isPlainObject(given) ? { ...given, [paramNameOf(connector)]: query } : { query });
}

/** Puts the search text in place of each placeholder: within a JSON string as a part of it, elsewhere as a string. */
export function renderJsonQueryTemplate(template: string, query: string): string {
  const asString = JSON.stringify(query);
  let isInString = false;
  const text = template.replace(/\\.|"|\{\{query\}\}/gs, (found) => {
    if (found === '"') isInString = !isInString;
    if (found !== QUERY_PLACEHOLDER) return found;
    return isInString ? asString.slice(1, -1) : asString;
  });
  if (attempt(() => JSON.parse(text) !== undefined)) return text;
  throw new Error('HTTP 知识库请求体 JSON 模板渲染后不是合法 JSON');
}

const paramNameOf = ({ queryParamName }: KbConnectorRecord) => queryParamName?.trim() || 'query';

function withQuery(endpoint: URL, name: string, query: string): URL {
  const url = new URL(endpoint);
  url.searchParams.set(name, query);
  return url;
}

/** Numbers with so many digits, as many services have for ids, would come out rounded. */
const LONG_NUMBER = /([:,[]\s*)(-?\d{16,})(?=\s*[,\]}])/g;

function indented(text: string): string {
  const parsed = (json: string) => attempt(() => indentedJson(JSON.parse(json)));
  // What looks like a number within a string makes this no JSON.
  return parsed(text.replace(LONG_NUMBER, '$1"$2"')) ?? parsed(text) ?? text;
}
