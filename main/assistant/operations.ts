/*
 * Connects the assistant's request channels to the service, which is reached through Remote and
 * therefore awaited wherever an answer is wrapped. Most handlers only take the payload apart,
 * passing it whole as the scope and its fields as further arguments. Two things are checked here
 * before the service sees them: the open document sent with a message, and the switch for editing
 * the manuscript.
 */
import type { ActiveDocumentPayload, AssistantSendPayload } from '#shared/records/assistant';
import { cutText } from '#shared/text/cut';
import { isPlainObject } from '#shared/values';
import type { IpcRegistry } from '../ipc';
import type { Remote } from '../remote';
import type { AssistantService } from './service';

/** Handles the requests of the `assistant` group, which only the main window may send. */
export function registerAssistantIpcHandlers(ipc: IpcRegistry, assistant: Remote<AssistantService>): void {
  // Listing, saving and deleting all answer with this same shape, the full list after the change.
  const modes = async () => ({ modes: await assistant.listModes() });
  ipc.register({
    'assistant:getState': (scope) => assistant.getState(scope),
    'assistant:setBookScope': (scope) => assistant.setBookScope(scope),
    'assistant:send': (payload) => assistant.send(withCheckedDocument(payload)),
    'assistant:stop': async (scope) => ({ stopped: await assistant.stop(scope) }),
    'assistant:newThread': (payload) => assistant.newThread(payload, payload?.title),
    'assistant:selectThread': (payload) => assistant.selectThread(payload, payload.threadId),
    'assistant:renameThread': (payload) => assistant.renameThread(payload, payload.threadId, payload.title),
    'assistant:deleteThread': (payload) => assistant.deleteThread(payload, payload.threadId),
    'assistant:countLaterChanges': async (payload) => ({
      count: await assistant.countLaterChanges(payload, payload.changeId),
    }),
    'assistant:undoCheckpoint': (payload) =>
      assistant.undoCheckpoint(payload, payload.changeId, Boolean(payload.includeLater)),
    'assistant:respondPermission': async (payload) => ({
      ok: await assistant.respondPermission(payload, payload.id, payload.optionId),
    }),
    'assistant:setMode': (payload) => assistant.setMode(payload, payload.modeId),
    'assistant:listModes': modes,
    'assistant:saveMode': async (payload) => {
      // Awaited first, so that the list read next contains the change. If saving fails, the
      // request fails and no list is sent.
      await assistant.saveMode(payload);
      return modes();
    },
    'assistant:deleteMode': async (payload) => {
      await assistant.deleteMode(payload?.modeId ?? '');
      return modes();
    },
    'assistant:resetMode': async (payload) => ({ modes: await assistant.resetBuiltinMode(payload?.modeId) }),
    'assistant:setManuscriptPermission': (payload) => {
      // The type is tested and not converted: the text "false" would be truthy and would switch
      // the permission on.
      if (!isPlainObject(payload) || typeof payload.enabled !== 'boolean') throw new Error('正文编辑权限开关参数无效');
      const { enabled, permissionScope } = payload;
      // The scope may be absent and is then passed on as undefined; any other value than the two
      // names is refused.
      if (permissionScope !== undefined && permissionScope !== 'session' && permissionScope !== 'book') {
        throw new Error('正文编辑权限作用域参数无效');
      }
      return assistant.setManuscriptEditPermission(payload, enabled, permissionScope);
    },
  });
}

const MAX_PATH_CHARS = 260;
const MAX_CONTENT_CHARS = 8000;
const MAX_LINE = 1_000_000;

/** The open document with every field checked, or none when it has no name. */
function withCheckedDocument({ activeDocument, ...payload }: AssistantSendPayload): AssistantSendPayload {
  // Object() turns undefined or null into an empty object, so a message without a document does
  // not throw here.
  const { relPath, content, cursorLine, startLine, dirty } = Object(activeDocument) as Partial<ActiveDocumentPayload>;
  // The payload at this point no longer contains activeDocument, so an unchecked document cannot
  // slip through.
  if (typeof relPath !== 'string' || !relPath.trim()) return payload;
  // Line breaks and NUL become spaces, which keeps the path on one line: "a\nb.md" turns into "a
  // b.md".
  const path = cutText(relPath.replace(/[\r\n\0]/g, ' ').trim(), MAX_PATH_CHARS);
  // Not the same test as above. A path of nothing but NUL characters survives trim() there and is
  // empty only after the replacement.
  if (!path) return payload;
  return {
    ...payload,
    activeDocument: {
      relPath: path,
      content: typeof content === 'string' ? cutText(content, MAX_CONTENT_CHARS) : '',
      ...lineOf('cursorLine', cursorLine),
      ...lineOf('startLine', startLine),
      dirty: Boolean(dirty),
    },
  };
}

/**
 * Gives an object to spread, so a line that is not a finite number leaves the field out
 * altogether. Otherwise 12.7 becomes 12, 0 becomes 1, and 5,000,000 becomes 1,000,000.
 */
const lineOf = (name: 'cursorLine' | 'startLine', line: unknown) =>
  Number.isFinite(line) ? { [name]: Math.min(Math.max(Math.floor(line as number), 1), MAX_LINE) } : {};
