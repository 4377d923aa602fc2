import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { BookCardColor } from '#shared/records/cards';
import { dice } from '../../tests/dice';
import { CardDraft, type CardEdits } from './card-draft';

/** A card on which somebody writes, and a back end that answers when it is told to. */
class Desk {
  card = { id: '1', title: '借火', content: '前夜', color: 'yellow' as BookCardColor, tags: ['北礁 灯塔'] };
  readonly sent: CardEdits[] = [];
  readonly #waiting: (() => void)[] = [];
  isFull = false;
  readonly draft = new CardDraft(
    () => this.card,
    (edits) => {
      this.sent.push(edits);
      return new Promise((settle) =>
        this.#waiting.push(() => {
          if (this.isFull) return settle({ ok: false, error: '磁盘已满' });
          this.changeElsewhere(edits);
          settle({ ok: true, card: this.card });
        }),
      );
    },
  );

  changeElsewhere(edits: Partial<typeof this.card>): void {
    this.card = { ...this.card, ...edits };
  }

  async answer(): Promise<void> {
    this.#waiting.shift()?.();
    await vi.advanceTimersByTimeAsync(0);
  }

  /** The writer types, and pauses until that is sent. */
  async write(edits: CardEdits): Promise<void> {
    this.draft.type(edits, 450);
    await vi.advanceTimersByTimeAsync(450);
  }

  async settle(): Promise<void> {
    while (this.#waiting.length > 0) await this.answer();
  }
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each<[string, (desk: Desk) => unknown, CardEdits[], CardEdits]>([
  [
    'only what was edited is sent, and what came from elsewhere stays',
    async (desk) => {
      await desk.write({ content: '出海' });
      desk.changeElsewhere({ title: '助手改的', tags: ['灯塔'] });
    },
    [{ content: '出海' }],
    { title: '助手改的', content: '出海', tags: ['灯塔'] },
  ],
  [
    'what is typed while a save is under way is sent after it',
    async (desk) => {
      await desk.write({ content: '出' });
      await desk.write({ content: '出海' });
      void desk.draft.finish();
      desk.draft.type({ content: '出海了' });
      await desk.answer();
    },
    [{ content: '出' }, { content: '出海了' }],
    { content: '出海了' },
  ],
  [
    'what is discarded is brought back where it was stored, and nowhere else',
    async (desk) => {
      await desk.write({ content: '出' });
      await desk.answer();
      await desk.write({ content: '出海', tags: ['灯塔'] });
      await desk.answer();
      desk.draft.type({ title: '不要了' });
      desk.changeElsewhere({ title: '助手改的' });
      void desk.draft.discard();
    },
    [{ content: '出' }, { content: '出海', tags: ['灯塔'] }, { content: '前夜', tags: ['北礁 灯塔'] }],
    { title: '助手改的', content: '前夜', tags: ['北礁 灯塔'] },
  ],
  [
    'what somebody else has written over the edits is not discarded with them',
    async (desk) => {
      await desk.write({ content: '出海', color: 'blue' });
      await desk.answer();
      desk.changeElsewhere({ content: '助手改的' });
      await desk.write({ content: '助手改的，又写' });
      await desk.answer();
      void desk.draft.discard();
    },
    [{ content: '出海', color: 'blue' }, { content: '助手改的，又写' }, { content: '助手改的', color: 'yellow' }],
    { content: '助手改的', color: 'yellow' },
  ],
  [
    'what is finished is not discarded with what follows',
    async (desk) => {
      desk.draft.type({ content: '出海' });
      void desk.draft.finish();
      await desk.answer();
      desk.draft.type({ content: '不要了' });
      void desk.draft.discard();
    },
    [{ content: '出海' }],
    { content: '出海' },
  ],
  [
    'before the window closes, what was typed while a save was under way is saved, too',
    async (desk) => {
      await desk.write({ content: '出' });
      desk.draft.type({ content: '出海' });
      await desk.answer();
      void desk.draft.autosave();
    },
    [{ content: '出' }, { content: '出海' }],
    { content: '出海' },
  ],
  [
    'what was refused can be discarded',
    async (desk) => {
      desk.isFull = true;
      desk.draft.type({ content: '出海' });
      void desk.draft.finish();
      await desk.answer();
      expect(await desk.draft.discard()).toBe(true);
    },
    [{ content: '出海' }],
    { content: '前夜' },
  ],
  [
    'what was refused goes with the next save',
    async (desk) => {
      desk.isFull = true;
      await desk.write({ content: '出海' });
      await desk.answer();
      expect(desk.draft.state.getState().error).toBe('磁盘已满');
      expect(desk.draft.fields.content).toBe('出海');
      desk.isFull = false;
      await desk.write({ color: 'blue' });
      await desk.answer();
      expect(desk.draft.state.getState().error).toBeNull();
    },
    [{ content: '出海' }, { content: '出海', color: 'blue' }],
    { content: '出海', color: 'blue' },
  ],
  [
    'what was refused is sent again after a while, though nobody types',
    async (desk) => {
      desk.isFull = true;
      await desk.write({ content: '出海' });
      await desk.answer();
      desk.isFull = false;
      await vi.advanceTimersByTimeAsync(30_000);
    },
    [{ content: '出海' }, { content: '出海' }],
    { content: '出海' },
  ],
  [
    'a title may be empty or end in a blank while it is written',
    async (desk) => {
      await desk.write({ title: '' });
      expect(desk.draft.fields.title).toBe('');
      await desk.write({ title: 'Act ' });
      await desk.answer();
      expect(desk.draft.fields.title).toBe('Act ');
      await desk.draft.finish();
    },
    [{ title: 'Act' }],
    { title: 'Act' },
  ],
  [
    'a new card is made when the writer asks for it, and then goes on as any other',
    async (desk) => {
      desk.changeElsewhere({ id: '' });
      await desk.write({ content: '半句' });
      expect([await desk.draft.autosave(), desk.sent]).toEqual([true, []]);
      void desk.draft.finish();
      desk.changeElsewhere({ id: '2' });
      await desk.answer();
      await desk.write({ content: '一句' });
    },
    [{ content: '半句' }, { content: '一句' }],
    { content: '一句' },
  ],
])('%s', async (_, write, sent, shown) => {
  const desk = new Desk();
  await write(desk);
  await desk.settle();
  expect(desk.sent).toEqual(sent);
  expect([desk.draft.fields, desk.card]).toMatchObject([shown, shown]);
});

test.each(['refused', 'discarded'])(
  'whatever is %s while other words are being saved, the last ones stay',
  async (kind) => {
    for (let day = 1; day <= 200; day++) {
      const upTo = dice(day);
      const desk = new Desk();
      const { draft } = desk;
      let { content, color } = desk.card;
      let finished = content;
      const events = [
        () => {
          content = upTo(4) === 0 ? '前夜' : `${upTo(100)}`;
          draft.type({ content }, 450);
        },
        () => {
          finished = content;
          void draft.finish();
        },
        () => {
          color = upTo(2) === 0 ? 'blue' : 'pink';
          desk.changeElsewhere({ color });
        },
        () => {
          if (kind === 'refused') desk.isFull = !desk.isFull;
          else void draft.discard();
          if (kind === 'discarded') content = finished;
        },
        () => desk.answer(),
      ];
      for (let hour = 0; hour < 40; hour++) {
        await events[upTo(events.length)]!();
        expect(draft.fields.content, `day ${day}, hour ${hour}`).toBe(content);
        await vi.advanceTimersByTimeAsync(upTo(700));
      }
      desk.isFull = false;
      await desk.settle();
      void draft.finish();
      await desk.settle();
      expect([draft.fields, desk.card], `day ${day}`).toMatchObject([
        { content, color },
        { content, color },
      ]);
    }
  },
);
