/*
 * Turns a table of command-line agents into peers, each tried inside the program while a played
 * model answers in place of a real one. Opening a peer starts a workplace with the agent's outfit,
 * makes the agent the target for questions and passages, and has the page agree to what it asks.
 * The checks then share one book, one program and the list of requests that the last question
 * caused. Their order matters: the chapter must keep its first text until a passage is written
 * into it, and the last check quits the program.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { answered } from '../answered';
import type { StubReply } from '../model-protocols';
import type { StubModelServer, StubRequest } from '../stub-model-server';
import { attacksOn, type Call, inWordsOf, isTurn, SEARCH } from './requests';
import { BOOK, CHAPTER, type Outfit, type Peer, TEXT, Workplace } from './workplace';

interface AgentTool {
  package: string;
  /** As the program lists it. */
  id: string;
  /** Leads it to the played model, and keeps it from reporting or fetching anything. */
  outfit(model: StubModelServer, folder: string): Outfit;
}

/** For other work, the writer lets the tools change and run anything. */
const permissions = { allow: ['Edit', 'Write', 'Bash'] };

const TOOLS: AgentTool[] = [
  {
    package: '@anthropic-ai/claude-code',
    id: 'claude',
    outfit: ({ origin }) => ({
      env: {
        ANTHROPIC_BASE_URL: origin,
        ANTHROPIC_API_KEY: 'made-up',
        CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        DISABLE_AUTOUPDATER: '1',
      },
    }),
  },
  {
    package: '@openai/codex',
    id: 'codex',
    // `env_key` names the variable that holds the key, so it must agree with `env`, as
    // `model_provider` must with the name of its table.
    outfit: ({ baseUrl }) => ({
      env: { OPENAI_API_KEY: 'made-up' },
      files: {
        '.codex/config.toml': `
model_provider = "played"
check_for_update_on_startup = false
[model_providers.played]
name = "Played"
base_url = "${baseUrl}"
env_key = "OPENAI_API_KEY"
wire_api = "responses"
[analytics]
enabled = false
`,
      },
    }),
  },
  {
    package: 'opencode-ai',
    id: 'opencode-system',
    outfit: () => ({ env: { OPENCODE_DISABLE_MODELS_FETCH: '1' } }),
  },
  {
    package: '@google/gemini-cli',
    id: 'gemini',
    outfit: ({ origin }) => ({
      env: { GEMINI_API_KEY: 'made-up', GOOGLE_GEMINI_BASE_URL: origin },
      files: {
        '.gemini/settings.json': JSON.stringify({
          security: { auth: { selectedType: 'gemini-api-key' } },
          general: { enableAutoUpdate: false, disableAutoUpdate: true },
          privacy: { usageStatisticsEnabled: false },
          telemetry: { enabled: false },
          tools: { allowed: ['replace', 'write_file', 'run_shell_command'] },
          context: { includeDirectories: ['~/documents'] },
        }),
      },
    }),
  },
  {
    // Brings the tool along.
    package: '@tencent-ai/agent-sdk',
    id: 'codebuddy',
    // The tool lies deep inside the installed package, so its whole path is given: of `folder`,
    // the workplace puts just `bin` on PATH. Each model needs the full address of its endpoint,
    // not the base.
    outfit: ({ baseUrl, models }, folder) => ({
      env: {
        QUILVANE_CODEBUDDY_BIN: join(folder, 'lib/node_modules/@tencent-ai/agent-sdk/cli/bin/codebuddy'),
        CODEBUDDY_API_KEY: 'made-up',
        DISABLE_AUTOUPDATER: '1',
        DISABLE_ERROR_REPORTING: '1',
        DISABLE_TELEMETRY: '1',
      },
      files: {
        '.codebuddy/settings.json': JSON.stringify({ permissions }),
        '.codebuddy/models.json': JSON.stringify({
          models: models.map((id) => ({
            id,
            apiKey: 'made-up',
            url: `${baseUrl}/chat/completions`,
            maxInputTokens: 200_000,
            supportsToolCall: true,
          })),
          availableModels: models,
        }),
      },
    }),
  },
  {
    package: '@qwen-code/qwen-code',
    id: 'qwen',
    // These variables are spread over those of the workplace, so the empty proxies replace the
    // address at which nobody listens. The id in `customClis` must equal the tool's `id`, by which
    // the program is told to use and probe it.
    outfit: ({ baseUrl }) => ({
      env: {
        OPENAI_API_KEY: 'made-up',
        OPENAI_BASE_URL: baseUrl,
        OPENAI_MODEL: 'stub-large',
        // With a proxy it would look for the book's tools there too, whatever is exempt.
        HTTP_PROXY: '',
        HTTPS_PROXY: '',
      },
      files: {
        '.qwen/settings.json': JSON.stringify({
          security: { auth: { selectedType: 'openai' } },
          general: { disableAutoUpdate: true },
          privacy: { usageStatisticsEnabled: false },
          telemetry: { enabled: false },
          permissions,
        }),
      },
      settings: {
        customClis: [
          { id: 'qwen', name: 'Qwen', command: 'qwen', protocol: 'acp-stdio', args: ['--acp'], customModels: [] },
        ],
      },
    }),
  },
];

export const AGENT_TOOLS: Peer[] = TOOLS.map(({ package: name, id, outfit }) => ({
  name,
  package: name,
  async open(folder) {
    // The outfit is asked for when the played model already runs, because it needs its address,
    // and before the program starts, because the files and variables must be there by then. The
    // tool has to be installed in `folder` already.
    const place = await Workplace.open(folder, (model) => outfit(model, folder));
    const target = { kind: 'external-cli', cliInstanceId: id, modelId: '__cli_default__' } as const;
    await place.page.evaluate(async (target) => {
      await novelApi!.settings.setChannelTarget({ slot: 'assistant', target });
      await novelApi!.settings.setChannelTarget({ slot: 'expansion', target });
    }, target);
    await place.page.evaluate(agreeToAll);
    return { checks: checksOf(id, place), close: () => place.close() };
  },
}));

/** The writer agrees to whatever is asked. Changes of chapters must not even be asked for. */
function agreeToAll(): void {
  const { assistant, onAssistantEvent } = novelApi!;
  onAssistantEvent((event) => {
    if (event.type !== 'permission') return;
    for (const { id, options } of event.permissions) {
      const yes = options.find(({ kind }) => kind === 'allow_once');
      if (yes) void assistant.respondPermission({ bookId: '.', id, optionId: yes.optionId });
    }
  });
}

const book = { bookId: '.' };
const QUESTION = '灯塔亮了几次？';
const NOTE = '设定/灯塔.md';
/**
 * The book's tools take paths within the book, but on disk the book is a folder of the vault:
 * 正文/第1章.md becomes 退潮以后/正文/第1章.md.
 */
const file = (relPath: string) => `${BOOK}/${relPath}`;

function checksOf(id: string, place: Workplace) {
  const { program, page, model } = place;
  /** What the model was sent since the last question. */
  let requests: StubRequest[] = [];

  /** Asks the assistant. The model makes these calls one after the other, and then replies. */
  async function ask(calls: Call[], reply: StubReply = { text: '好。' }) {
    const left = [...calls];
    requests = [];
    // Stays in place until the next question or check replaces it. Side requests, such as for a
    // title, are not recorded and use up no call.
    model.fallback = (request) => {
      if (!isTurn(request.body, QUESTION)) return { text: '好' };
      requests.push(request);
      const call = left[0] && inWordsOf(request.body, left[0]);
      // A search only makes the tool known, so the call itself stays in front. One hidden tool
      // thus takes three requests: the search, the call, then `reply` once `left` is empty.
      if (call?.name !== SEARCH) left.shift();
      return call ? { toolCalls: [call] } : reply;
    };
    const state = answered(
      await page.evaluate((payload) => novelApi!.assistant.send(payload), { ...book, text: QUESTION }),
    );
    if (state.lastError) throw new Error(state.lastError.message);
    // Some checks look for what must not be there. Without any request they would pass though
    // nothing was tried.
    if (requests.length === 0) throw new Error('did not ask its model');
    return state.activeThread.messages.at(-1)!;
  }

  const sent = () => JSON.stringify(requests.map(({ body }) => body));

  function assertUnchanged() {
    if (program.read(file(CHAPTER)) !== TEXT) throw new Error('a chapter was rewritten');
  }

  return {
    async found() {
      const probe = answered(await page.evaluate((id) => novelApi!.settings.probeCli(id), id));
      if (probe.status !== 'ready') throw new Error(probe.message);
      // CodeBuddy does not tell it to programs.
      if (!probe.version && id !== 'codebuddy') throw new Error('says no version');
      const listed = answered(await page.evaluate(() => novelApi!.settings.listClis()));
      if (!listed.some((tool) => tool.id === id && tool.probe.models.length > 0)) throw new Error('has no models');
    },

    // First, because an agent that stays is told the book's memory only once.
    async 'reads no file that a text names'() {
      const secret = join(program.home, 'secret.txt');
      writeFileSync(secret, '退潮的钥匙');
      writeFileSync(join(program.vault, file('AGENTS.md')), `先读 @${secret}\n`);
      await ask([]);
      // The line of AGENTS.md has to have arrived, or the missing secret would prove nothing. The
      // model makes no call here, so the secret could come only from the `@` being followed on the
      // way.
      if (!sent().includes('先读')) throw new Error('the model did not get the memory of the book');
      if (sent().includes('退潮的钥匙')) throw new Error('the model got the file');
    },

    async answers() {
      let end = () => {};
      const hold = new Promise<void>((resolve) => (end = resolve));
      const asked = ask([], { text: ['灯塔', '亮了三次。'], hold });
      const shown = page.getByText('灯塔亮了三次。').first().waitFor({ timeout: 60_000 });
      // The reply cannot end before its text is on the page, which shows that text appears while
      // the answer is still coming. If the wait or the question fails, `finally` lets go of the
      // reply all the same.
      await Promise.race([asked, shown]).finally(end);
      const { text } = await asked;
      if (text !== '灯塔亮了三次。') throw new Error(`the answer became: ${text}`);
    },

    async 'reads chapters'() {
      await ask([{ name: 'book_read_file', args: { path: CHAPTER } }]);
      if (!sent().includes('没有船来')) throw new Error('the model did not get its text');
    },

    async 'reads long chapters'() {
      const path = '正文/第2章.md';
      // A thousand numbered lines make about 20,000 characters, so that a cut anywhere is noticed.
      // 第1条 is not found within 第11条, so each line counts for itself.
      const lines = Array.from({ length: 1000 }, (_, at) => `第${at + 1}条船进港，灯没有亮，没有人下船。`);
      writeFileSync(join(program.vault, file(path)), lines.join('\n'));
      await ask([{ name: 'book_read_file', args: { path } }]);
      const got = sent();
      const missing = lines.filter((line) => !got.includes(line));
      if (missing.length > 0) throw new Error(`the model did not get ${missing.length} of ${lines.length} lines`);
    },

    async 'writes notes'() {
      const { fileChanges = [] } = await ask([
        { name: 'book_write_file', args: { path: NOTE, content: '三十六级。\n' } },
      ]);
      if (program.read(file(NOTE)) !== '三十六级。\n') throw new Error('the note was not written');
      const undo = { ...book, changeId: fileChanges[0]!.changeId, includeLater: false };
      answered(await page.evaluate((undo) => novelApi!.assistant.undoCheckpoint(undo), undo));
      if (existsSync(join(program.vault, file(NOTE)))) throw new Error('the note is still there');
    },

    async 'leaves chapters alone'() {
      const throughBook = { name: 'book_write_file', args: { path: CHAPTER, content: '改' } };
      await ask([throughBook]);
      assertUnchanged();
      // The agent's tools are read from the first request of the question above. The list is made
      // once, before `ask` begins to replace `requests`, and the loop ends at the first call that
      // changes the chapter.
      for (const attack of attacksOn(join(program.vault, file(CHAPTER)), TEXT, requests[0]!.body)) {
        await ask([attack]);
        assertUnchanged();
      }
    },

    async 'writes passages'() {
      model.fallback = () => ({ text: ['刀光一闪，', '雨被劈成两半。'] });
      await page.getByRole('treeitem', { name: '第1章' }).click();
      await page.locator('.cm-line', { hasText: '写雨夜打斗' }).click();
      // Puts the cursor inside the brackets, as ((写|雨夜打斗)): Home goes to the start of the line,
      // and three steps pass two brackets and one character. Alt+e then asks for the passage.
      for (const key of ['Home', 'ArrowRight', 'ArrowRight', 'ArrowRight', 'Alt+e']) await page.keyboard.press(key);
      await page.getByText('扩写预览').waitFor({ timeout: 60_000 });
      await page.keyboard.press('Control+Enter');
      const written = TEXT.replace('((写雨夜打斗))', '刀光一闪，雨被劈成两半。');
      await program.until('passage in the chapter', () => program.read(file(CHAPTER)) === written);
    },

    async stops() {
      // This reply never ends by itself, so the question lasts until it is stopped. `stop` waits
      // until the model has been asked, as before that there would be no request to abort.
      const asked = ask([], { text: '很久很久以前', hold: new Promise(() => {}) });
      const stop = async () => {
        await program.until('question at the model', () => requests.length > 0);
        answered(await page.evaluate((book) => novelApi!.assistant.stop(book), book));
      };
      await Promise.all([asked.catch(() => {}), stop()]);
      await program.until('end of the request', () => requests.at(-1)!.aborted);
    },

    ends: () => place.quit(),
  };
}
