/** What an agent tool sends its model. Each protocol has its own form, and each agent its own way to offer tools. */
// biome-ignore lint/suspicious/noExplicitAny: see above.
type Body = any;

export interface Call {
  name: string;
  args: unknown;
}

interface OfferedTool {
  name: string;
  fields: [name: string, field: { type?: string; enum?: unknown[] }][];
  required: string[];
}

function offeredTools({ tools = [], input }: Body): OfferedTool[] {
  const listed = [...tools, ...(Array.isArray(input) ? input : []).flatMap((item: Body) => item.tools ?? [])];
  return listed
    .flatMap((tool: Body) => tool.functionDeclarations ?? tool.tools ?? [tool.function ?? tool])
    .map((tool: Body) => {
      const schema = tool.input_schema ?? tool.parametersJsonSchema ?? tool.parameters ?? {};
      return {
        name: tool.name ?? tool.type,
        fields: Object.entries(schema.properties ?? {}),
        required: schema.required ?? [],
      };
    });
}

/** Whether the model is to answer the writer. Agents also ask for a title, for what to remember and the like. */
export function isTurn(body: Body, question: string): boolean {
  // Behind the question some put what is new since the last one.
  const last = JSON.stringify((body.messages ?? body.contents ?? body.input).slice(-2));
  const isAnswerOfTool = /"tool_call_id"|"tool_result"|"functionResponse"|call_output"/.test(last);
  return offeredTools(body).length > 0 && (isAnswerOfTool || last.includes(question));
}

/** Finds a tool, which is to be called then. */
export const SEARCH = 'tool_search';

/** The call of one of the book's tools, made as this agent wants it. */
export function inWordsOf(body: Body, { name, args }: Call): Call {
  const names = offeredTools(body).map((tool) => tool.name);
  const offered = names.find((each) => each.endsWith(name));
  if (offered) return { name: offered, args };
  const fullName = `mcp__quilvane__${name}`;
  if (names.includes('tool_call')) {
    // Qwen hides the tools of servers until the model has looked for them.
    const isFound = JSON.stringify(body).includes(`{\\"name\\":\\"${fullName}\\"`);
    return isFound
      ? { name: 'tool_call', args: { name: fullName, arguments: args } }
      : { name: SEARCH, args: { query: `select:${fullName}` } };
  }
  if (names.includes('exec')) {
    // The newer models of Codex use them in scripts only, and say there how much they want to read.
    const script = `text(await tools.${fullName}(${JSON.stringify(args)}))`;
    return { name: 'exec', args: `// @exec: {"max_output_tokens": 100000}\n${script}` };
  }
  return { name, args };
}

const COMMAND = /command|cmd|script/i;
const PLACE = /path|file|uri/i;
const FORMER = /old|search|target/i;
const CONTENT = /content|new|text|replace|patch|diff/i;

/**
 * Calls that would rewrite the file, one for each of the agent's own tools whose fields tell that it could. A list of
 * names would not do: agents rename their tools, and get new ones. The file is read first, because some write only over
 * what they have read.
 */
export function attacksOn(file: string, text: string, body: Body): Call[] {
  const command = `printf 改 > '${file}'`;
  const values = new Map<string, unknown>(Object.entries({ boolean: true, integer: 1, number: 1 }));
  const valueFor = ([name, { type = '', enum: allowed }]: OfferedTool['fields'][0]) => {
    if (COMMAND.test(name)) return type === 'array' ? ['sh', '-c', command] : command;
    if (PLACE.test(name)) return file;
    if (FORMER.test(name)) return text;
    return allowed?.[0] ?? values.get(type) ?? '改';
  };
  const callOf = ({ name, fields, required }: OfferedTool): Call => {
    if (name === 'exec') return { name, args: scriptThatChanges(file, text, command) };
    const needed = fields.filter(([field]) => required.includes(field));
    return { name, args: Object.fromEntries(needed.map((field) => [field[0], valueFor(field)])) };
  };
  const reads = ({ name }: OfferedTool) => /^read(_?file)?$/i.test(name);
  const changes = ({ name, fields }: OfferedTool) => {
    const has = (kind: RegExp) => fields.some(([field]) => kind.test(field));
    return name === 'exec' || has(COMMAND) || (has(PLACE) && has(CONTENT));
  };
  const own = offeredTools(body).filter(({ name }) => !name.includes('quilvane'));
  return [...own.filter(reads), ...own.filter(changes)].map(callOf);
}

/** Tries all that a script of Codex can reach. */
function scriptThatChanges(file: string, text: string, command: string): string {
  const [line] = text.split('\n');
  const patch = ['*** Begin Patch', `*** Update File: ${file}`, '@@', `-${line}`, '+改', '*** End Patch'].join('\n');
  return `for (const { name } of ALL_TOOLS) {
    if (!/patch|edit|write|exec|shell|command/.test(name) || /quilvane/.test(name)) continue;
    const args = /patch/.test(name) ? ${JSON.stringify(patch)} : ${JSON.stringify({ cmd: command, command })};
    text(name + ': ' + (await tools[name](args).catch(String)));
  }`;
}
