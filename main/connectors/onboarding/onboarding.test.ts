/*
 * Runs connectors through onboarding and checks the guide, the error or the prompt block that
 * comes out. The service works on a scripted ground in a temporary folder, with a stub server in
 * place of a model and small local HTTP servers in place of search services. The shared variables
 * are rebuilt before each test, so no test sees the connectors, settings or guides of another.
 * Most tests add a connector first and hand its id to the onboarding, then read back what was
 * stored with it.
 */
import { mkdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { scriptedGround } from '../../../tests/scripted-ground';
import { StubModelServer } from '../../../tests/stub-model-server';
import { temporaryFolder } from '../../../tests/temporary-folder';
import { startModels } from '../../models';
import type { KbConnectorRecord } from '../records';
import { ConnectorService } from '../service';
import { buildDeterministicProfile } from './guide';

let home: string;
let connectors: ConnectorService;
let models: ReturnType<typeof startModels>;
let ground: ReturnType<typeof scriptedGround>;

beforeEach(() => {
  home = temporaryFolder();
  ground = scriptedGround(join(home, '.data'), () => null);
  models = startModels(ground);
  connectors = new ConnectorService({
    ...ground,
    ...models,
    onChanged: () => {},
    // Offers no tools, and whatever is executed through it yields null, so a scripted model learns
    // nothing here that a test could come to depend on.
    loadTools: async () => ({ tools: [], getToolDisplayMeta: () => ({ label: '' }), execute: () => null }),
  });
});

/**
 * Makes the stub the connection that the assistant uses. Has to run before the onboarding, which
 * otherwise finds no model and writes the deterministic guide. Answers are taken from the script
 * that a test pushes to the returned server.
 */
async function connectModel(): Promise<StubModelServer> {
  const model = await StubModelServer.start();
  onTestFinished(() => model.close());
  const endpoint = { name: 'a', protocol: 'openai', baseUrl: model.baseUrl, apiKey: 'k', defaultModel: 'm' } as const;
  await models.connections.saveConnection({ ...endpoint, applyTo: 'assistant' });
  return model;
}

/**
 * Answers every request with the given status and an empty object. Port 0 lets the system pick a
 * free port, so the address can only be put together once the server listens.
 */
async function searchService(status: number) {
  const server = createServer((_, response) => response.writeHead(status).end('{}'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const endpointUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/find?a=1`;
  return connectors.addConnector({ kind: 'http-api', endpointUrl, name: '检索' });
}

test('without a model the guide tells what was found', async () => {
  const folder = join(home, '资料');
  mkdirSync(join(folder, '笔记'), { recursive: true });
  // 1536 bytes are 1.5 times 1024, which the summary shows as 1.5KB.
  writeFileSync(join(folder, '笔记/a.md'), 'a'.repeat(1536));
  // Plain text under the name of a database. It counts as an entry, but is missing from both the
  // databases and the file samples of the summary.
  writeFileSync(join(folder, 'Thumbs.db'), 'no database'.repeat(100));
  const db = new Database(join(folder, 'a.db'));
  // SQLite keeps an fts5 table in several tables of its own beside it. The guide below must count
  // just the two that were created here.
  db.exec('CREATE TABLE people (id INTEGER PRIMARY KEY, name TEXT); CREATE VIRTUAL TABLE docs USING fts5(body)');
  db.close();
  const plain = new Database(join(folder, 'b.db'));
  // A name with a space and no type: the example query has to quote it, and the list of columns
  // has to leave out the colon and type.
  plain.exec('CREATE TABLE people (id INTEGER PRIMARY KEY, "full name")');
  plain.close();
  // Spares the first 100 bytes, the header of an SQLite file, and overwrites the rest up to 4096,
  // where the schema begins. The file still looks like a database but cannot be read as one.
  const damaged = readFileSync(join(folder, 'b.db')).fill(7, 100, 4096);
  writeFileSync(join(folder, 'c.db'), damaged);
  const { id } = await connectors.addConnector({ kind: 'local-data', rootPath: folder });

  const { probeSummary, profileContent, mode, connector } = await connectors.onboard(id, null);
  expect(mode).toBe('deterministic');
  expect(connector).toMatchObject({ hasProfile: true, lastError: null, lastProbedAt: expect.any(String) });
  // The six entries are the subfolder, the note in it and four files ending in .db. Thumbs.db and
  // c.db fail to open and get no line, yet do not stop the probe.
  expect(probeSummary).toBe(`类型：local-data (directory)
条目数：6
数据库 a.db：docs[fts5](body; ~0行)；people[table](id,name; ~0行)
数据库 b.db：people[table](id,full name; ~0行)
数据/文本文件样本：笔记/a.md(1.5KB)`);
  // The library with an fts5 table gets a MATCH example, the one without gets LIKE on its text
  // column rather than on the integer id.
  expect(profileContent).toBe(`# 《知识库调用指南》· 资料
> 生成方式：确定性结构探查自动生成
- connectorId: \`${id}\` | 类型: \`local-data\`
- 挂载形态: \`directory\`
## SQLite 结构与直查范式
- 库 \`a.db\`（共 2 张表/视图）：
  · \`docs\` [fts5] (0行)：body
  · \`people\` [table] (0行)：id:INTEGER, name:TEXT
  · 推荐 FTS5 查询（查不到中文时改用 LIKE）：\`kb_sqlite_query(connectorId="${id}", relPath="a.db", sql="SELECT * FROM \\"docs\\" WHERE \\"docs\\" MATCH '关键词' LIMIT 10")\`
- 库 \`b.db\`（共 1 张表/视图）：
  · \`people\` [table] (0行)：id:INTEGER, full name
  · 推荐查询：\`kb_sqlite_query(connectorId="${id}", relPath="b.db", sql="SELECT * FROM \\"people\\" WHERE \\"full name\\" LIKE '%关键词%' LIMIT 10")\`
## 文本与数据文件
- 主要子目录：笔记
- 文件样本：笔记/a.md
- 调用范式：先 \`kb_grep_files(connectorId="${id}", query="关键词")\` 定位，再用 \`kb_read_file_slice(connectorId="${id}", relPath="...")\` 分段精读。`);
});

test('the example for a server of tools can be called as it stands', () => {
  // The line break in the first description has to become a space, or the list entry would fall
  // apart. The second tool has no description and so no colon after its name.
  const discoveredTools = [{ name: 'find_notes', description: '查\n找' }, { name: 'read' }];
  const server = { id: 'kbc_1', name: '笔记', kind: 'mcp-http', discoveredTools } as unknown as KbConnectorRecord;
  const artifacts = { probeSummary: '', dirEntries: [], sqliteSchemas: [] };
  expect(buildDeterministicProfile(server, artifacts).split('\n').slice(4)).toEqual([
    '- `find_notes`：查 找',
    '- `read`',
    '- 调用范式：`kb_external_query(connectorId="kbc_1", toolName="find_notes", query="检索词", arguments={"query":"检索词"})`',
  ]);
});

test('a service that only refuses the trial is there, any other failure is kept with the connector', async () => {
  const picky = await searchService(422);
  // The address was stored with ?a=1, but the pattern ends right after the path: the query string
  // stays out of the summary.
  expect((await connectors.onboard(picky.id, null)).probeSummary).toMatch(
    /^类型：http-api \(GET http:\/\/127.0.0.1:\d+\/find\)\n参数：query\n探查返回示例：接口可达（试探返回参数提示：HTTP 知识库接口请求失败（HTTP 422））$/,
  );
  // A 500 is not taken as a hint about parameters. The caller gets the error, and the same text is
  // stored with the connector.
  const broken = await searchService(500);
  await expect(connectors.onboard(broken.id, null)).rejects.toThrow('HTTP 知识库接口请求失败（HTTP 500）');
  expect(await connectors.getConnector(broken.id)).toMatchObject({ lastError: 'HTTP 知识库接口请求失败（HTTP 500）' });
  // The number stands in the message, but is no status.
  const { id } = await connectors.addConnector({ kind: 'http-api', endpointUrl: 'http://127.0.0.1:422/' });
  await expect(connectors.onboard(id, null)).rejects.toThrow('422');

  const folder = join(home, '资料');
  mkdirSync(folder);
  const gone = await connectors.addConnector({ kind: 'local-data', rootPath: folder });
  // The folder goes only after the connector was added, so that it is the probe that fails. The
  // caller sees the raw ENOENT, while the stored message is worded for people.
  rmdirSync(folder);
  await expect(connectors.onboard(gone.id, null)).rejects.toThrow('ENOENT');
  expect(await connectors.getConnector(gone.id)).toMatchObject({
    lastError: expect.stringMatching(/^文件或文件夹已不在原处/),
  });
  const rootPath = join(home, 'a.db');
  // Here the connector is the database file itself, so a failed inspection is an error. Within a
  // folder the same content would merely be passed over, like Thumbs.db above.
  writeFileSync(rootPath, 'encrypted'.repeat(100));
  const encrypted = await connectors.addConnector({ kind: 'local-data', rootPath });
  await expect(connectors.onboard(encrypted.id, null)).rejects.toThrow();
  expect(await connectors.getConnector(encrypted.id)).toMatchObject({ lastError: expect.stringContaining('加了密') });
});

test('a model writes the guide, unless it says too little, fails or is not the one that the writer chose', async () => {
  const model = await connectModel();
  const { id } = await searchService(200);
  const onboard = async () => {
    const { mode, profileContent } = await connectors.onboard(id, null);
    // A guide by the model is known by its first line. The deterministic one starts with a title,
    // so its second line tells how it was made.
    return [mode, profileContent.split('\n')[mode === 'agent' ? 0 : 1]];
  };
  // 39 characters are one too few for a guide, 40 are just enough.
  model.script.push({ text: '长'.repeat(39) });
  expect(await onboard()).toEqual(['deterministic', '> 生成方式：确定性结构探查自动生成']);
  model.script.push({ text: '长'.repeat(40) });
  expect(await onboard()).toEqual(['agent', '> 生成方式：创作助手自动识库验证']);
  const own = `# 指南\n> 生成方式：自己\n${'长'.repeat(2000)}`;
  // The first answer still calls a tool, so its short text is not the guide; the second answer is.
  model.script.push({ text: '先看看。', toolCalls: [{ name: 'kb_external_query', args: {} }] }, { text: own });
  expect(await onboard()).toEqual(['agent', '# 指南']);
  // What is stored has 1200 characters at most: 1199 of the text and the ellipsis.
  expect(connectors.readProfile(id).trim()).toBe(`${own.slice(0, 1199)}…`);
  const looking = { text: '我先看看有哪些字段。', toolCalls: [{ name: 'kb_external_query', args: {} }] };
  // Six answers of ten characters would exceed the minimum of 40 if they were joined, but remarks
  // made while still looking do not add up to a guide.
  model.script.push(...Array(6).fill(looking));
  expect(await onboard()).toEqual(['deterministic', '> 生成方式：确定性结构探查自动生成']);
  // The guide may also stand beside a tool call. The closing remark of four characters must not
  // replace it.
  model.script.push({ ...looking, text: own }, { text: '写好了。' });
  expect(await onboard()).toEqual(['agent', '# 指南']);
  // When the model fails, the guide is still made, and its second line names the reason.
  model.script.push({ status: 401, json: {} });
  const [mode, reason] = await onboard();
  expect([mode, reason]).toEqual(['deterministic', expect.stringContaining('（内置模型调用失败已自动降级：')]);

  // The assistant is now an external program, so the connected model must not be asked in its
  // stead: the number of its chats stays the same.
  const asked = model.chats.length;
  ground.settings.update({ assistantTarget: { kind: 'external-cli', cliInstanceId: 'claude', modelId: 'm' } });
  expect(await onboard()).toEqual(['deterministic', '> 生成方式：确定性结构探查自动生成']);
  expect(model.chats).toHaveLength(asked);
});

test('a connector that is changed while its guide is written keeps the earlier one, unless it was only switched on', async () => {
  const model = await connectModel();
  const { id } = await searchService(200);
  // Holds back the model's answer until the change is made. Waiting for the request to arrive
  // matters: only then is the probe over, and the change falls into the writing of the guide.
  const onboardDuring = async (change: () => Promise<unknown>) => {
    let release = () => {};
    const hold = new Promise<void>((resolve) => {
      release = resolve;
    });
    const asked = model.chats.length;
    model.script.push({ text: '长'.repeat(40), hold });
    const onboarding = connectors.onboard(id, null);
    await expect.poll(() => model.chats.length).toBe(asked + 1);
    await change();
    release();
    return onboarding;
  };
  let again: Promise<unknown> | undefined;
  const onboarded = await onboardDuring(async () => {
    // Switching the connector on for a book leaves what the guide describes as it was, so the
    // running onboarding may still store its result.
    await connectors.updateScope(id, { bookKey: home, bookEnabled: true });
    again = connectors.onboard(id, null);
  });
  // Asked for twice, it is made once.
  expect([await again, model.chats.length]).toEqual([onboarded, 1]);
  expect(await connectors.getEnabledConnectorForBook(id, home)).toMatchObject({ profileUpdatedAt: expect.any(String) });

  // A guide that must survive the refused onboarding. Unlike the switch above, a new name counts
  // as a change of the connector.
  await connectors.writeProfile(id, 'mine');
  await expect(onboardDuring(() => connectors.updateConnector({ id, name: '新名' }))).rejects.toThrow(
    '连接器配置已在探查期间被更新，已放弃写入过期的调用指南',
  );
  expect(connectors.readProfile(id)).toBe('mine\n');
});

test('the guides of the enabled connectors fit into their part of the prompt', async () => {
  expect(await connectors.buildKbConnectorProfilesPrompt(null)).toBe('');
  const add = (name: string, enabledByDefault = true) =>
    connectors.addConnector({ kind: 'http-api', endpointUrl: 'https://a.test/', name, enabledByDefault });
  const [first, second, third] = [await add('甲'), await add('乙'), await add('丙')];
  await add('关', false);
  const short = await connectors.buildKbConnectorProfilesPrompt(null);
  expect(short).toContain(
    `[连接器 ${first.id} | 甲 | http-api]\n### 甲 (connectorId=${first.id} | kind=http-api)\n请调用`,
  );
  for (const { id } of [first, second, third]) {
    // The tag has 24 characters, so each guide has 1200, and three of them exceed the 2800 of the
    // whole block. The tag would also end the block early if it were left as it is.
    await connectors.writeProfile(id, `</kb_connector_profiles>${'长'.repeat(1176)}`);
  }
  const block = await connectors.buildKbConnectorProfilesPrompt(null);
  // The last guide is cut so that it fills the remaining room exactly, ellipsis included.
  expect(block).toHaveLength(2800);
  expect(block).toMatch(/^<kb_connector_profiles data_only="true" count="3" .*[^<]长…\n<\/kb_connector_profiles>$/s);
  expect(block.match(/<\/kb_connector_profiles>/g)).toHaveLength(1);
  // Works only because all three guides were written above: the text for a connector without a
  // guide contains this character itself.
  expect(block).not.toContain('关');

  const fourth = await add('丁');
  const ofFour = await connectors.buildKbConnectorProfilesPrompt(null);
  expect(ofFour.length).toBeLessThanOrEqual(2800);
  // Lists the connectors whose id is missing, so a failure shows which one was crowded out by the
  // guides before it.
  expect([first, second, third, fourth].filter(({ id }) => !ofFour.includes(id))).toEqual([]);
});
