/*
 * Puts one question to the assistant through the running program and checks both ends of the talk.
 * A stub model server plays two scripted answers, first a call of a tool and then plain text.
 * Inside the main page the connection is saved, the book opened, a folder of knowledge mounted and
 * the question sent. The state that comes back is then compared with the requests that the stub
 * has kept.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { StubModelServer } from '../stub-model-server';
import { Program } from './harness';

let program: Program;
let model: StubModelServer;
afterEach(async () => {
  await program.stop();
  await model.close();
});

test('the model gets the book, the skills of the mode and the writer’s knowledge, and reads further itself', async () => {
  model = await StubModelServer.start();
  program = Program.start({
    vault: { '长夜/正文/第1章.md': '夜深了。', '长夜/人物/林海.md': '---\naliases: [老林]\n---\n船长' },
    dialogs: [{ button: 1 }],
  });
  const folder = join(program.home, '技法');
  mkdirSync(folder);
  writeFileSync(join(folder, '伏笔.md'), '# 伏笔三问\n\n伏笔要先让读者看见，再让读者忘记。');
  model.script.push(
    { toolCalls: [{ name: 'skill_read', args: { skillId: 'preset-topic-conception' } }] },
    { text: '先埋伏笔。' },
  );

  const root = program.vault;
  const state = await (await program.mainPage()).evaluate(
    async ({ connection, folder, root }) => {
      const { assistant, kb, settings, workspace } = novelApi!;
      // Turns a failed answer into a thrown error, so the test stops at the step that failed and
      // not at a later comparison.
      const data = async <T>(answer: Promise<{ ok: true; data: T } | { ok: false; error: string }>) => {
        const result = await answer;
        if (!result.ok) throw new Error(result.error);
        return result.data;
      };
      await data(settings.saveApiConnection({ ...connection, applyTo: 'assistant' }));
      await data(workspace.open(root));
      // The mount is keyed by the book's root, which the state gives, and it has to stand before
      // the question is sent.
      const { bookRoot } = await data(assistant.getState({ bookId: '长夜' }));
      await data(kb.pickAndAddMount({ rootPath: folder, bookKey: bookRoot, enableForBook: true }));
      return data(assistant.send({ bookId: '长夜', text: '伏笔怎么埋', modeId: 'topic' }));
    },
    { connection: model.connection, folder, root },
  );
  expect(state).toMatchObject({ lastError: null, activeKbCount: 1, activeModeId: 'topic', activeModel: 'm' });
  const answer = state.activeThread.messages.at(-1)!;
  expect(answer).toMatchObject({ text: '先埋伏笔。', toolSteps: [{ tool: 'skill_read', status: 'done' }] });
  expect(answer.kbCitations).toMatchObject([{ relPath: '伏笔.md', source: 'auto_retrieved' }]);

  // The first request holds what the model knew before it read anything itself.
  const [system, asked] = model.chats[0]!.body.messages;
  expect(system.content).toContain('- 人物/林海.md [character] (aliases: 老林)');
  expect(system.content).toContain('- preset-topic-conception (选题立项与核心梗引擎)');
  expect(system.content).toContain('【本地知识库优先输出准则】');
  // The anchors fix the order: the directory, then the hints, then a blank line and the writer's
  // own words at the end. The s flag lets the dots run over line breaks.
  expect(asked.content).toMatch(/^<kb_directory_map .*伏笔三问.*<kb_priority_hints .*先让读者看见.*\n\n伏笔怎么埋$/s);
  // The second request ends with what the tool returned.
  expect(model.chats[1]!.body.messages.at(-1).content).toContain('SKILL.md');
});
