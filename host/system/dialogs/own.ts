import type { OpenDialogWindow } from '../../browser/dialog-window';
import { DIALOG_SIZES, type Size } from '../../browser/placement';
import type { HostWindow, MessageOptions } from '../../index';
import { createFolder, findTyped, listFolder, usualPlaces } from './disk';
import type { Answers, MessagePage, PickerPage, Question } from './page/protocol';
import { type PathQuestion, type Way, wholeText } from './way';

/** Small windows of the host itself, for questions that the system has no dialog for. */
export function ownDialogs(openWindow: OpenDialogWindow): Way {
  const open = async (
    title: string,
    size: { width: number; height: number },
    answers: Partial<Answers>,
    parent: HostWindow | null,
  ) => {
    const onAsk = async (question: unknown) => {
      const [name, ...details] = question as Question;
      return (answers[name] as ((...details: string[]) => unknown) | undefined)?.(...details);
    };
    return openWindow({ title, ...size, onAsk }, parent);
  };

  return {
    async askPaths(question, parent) {
      const answers: Answers = {
        page: async () => pickerPage(question),
        list: (folder) => listFolder(folder, question),
        find: findTyped,
        create: createFolder,
      };
      const paths = await open(question.title, DIALOG_SIZES.picker, answers, parent);
      return (paths as string[] | null) ?? [];
    },

    async askButton(question, parent) {
      const page = async () => messagePage(question);
      return (await open(question.title, sizeFor(question), { page }, parent)) as number | null;
    },
  };
}

const pickerPage = ({ kind, multiple, name, filters, folder }: PathQuestion): PickerPage => ({
  kind,
  multiple,
  name,
  filter: filters.map((filter) => filter.name).join('、'),
  places: usualPlaces(),
  folder,
});

const messagePage = ({ type, message, detail, buttons, defaultButton }: MessageOptions): MessagePage => ({
  kind: 'message',
  type,
  message,
  detail,
  buttons,
  defaultButton,
});

/** Has the height that the text needs once it is wrapped. A very long text scrolls. */
function sizeFor(question: MessageOptions): Size {
  const { width, height } = DIALOG_SIZES.message;
  const charactersInLine = 28;
  const lines = wholeText(question)
    .split('\n')
    .reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / charactersInLine)), 0);
  return { width, height: Math.max(height, Math.min(560, 110 + 20 * lines)) };
}
