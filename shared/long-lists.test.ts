import { expect, test } from 'vitest';
import { LongListReceiver, LongListSender } from './long-lists';
import type { ToPage } from './page-channel';
import { frozen } from './values';

const card = (id: string) => frozen({ id, tags: [id] });
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map(card) as [object, object, object, object];

const event = (cards: readonly object[]): ToPage => ({
  kind: 'event',
  channel: 'cards:changed',
  payload: { bookId: '书', newest: frozen({ tags: [] }), collection: { cards, version: 1 } },
});

/** Sends the lists one after the other, and returns how many items went over the channel for each. */
function send(...lists: readonly object[][]) {
  const sender = new LongListSender();
  const receiver = new LongListReceiver();
  return lists.map((cards) => {
    const short = JSON.stringify(sender.shorten(event(cards)));
    expect(receiver.complete(JSON.parse(short))).toEqual(event(cards));
    return short.split('"id"').length - 1;
  });
}

test.each<[string, object[], number]>([
  ['nothing has changed', [a, b, c], 0],
  ['one has changed', [a, card('b'), c], 1],
  ['one is new on top', [d, a, b, c], 1],
  ['one is gone', [a, c], 0],
  ['one stands there twice', [a, b, b, c], 1],
  ['the last ones are gone', [a], 0],
  ['all are gone', [], 0],
  ['others have come', [d, card('a')], 2],
])('a page is sent only what it lacks of a list: %s', (_, next, sent) => {
  const lists = [[a, b, c], next, [a, b, c]].map((list) => Object.freeze(list) as object[]);
  expect(send(...lists).slice(0, 2)).toEqual([3, sent]);
});

test('what may have been changed in place is sent again', () => {
  const loose = { id: 'a' };
  expect(send([a, b], [a, b])).toEqual([2, 2]);
  expect(send(Object.freeze([loose, b]) as object[], Object.freeze([loose, b]) as object[])).toEqual([2, 1]);
});

test('what a page has already stays the same object', () => {
  const sender = new LongListSender();
  const receiver = new LongListReceiver();
  const cardsOf = (list: object[]) => {
    const message = receiver.complete(
      JSON.parse(JSON.stringify(sender.shorten(event(Object.freeze(list) as object[])))),
    );
    return (message as { payload: { collection: { cards: object[] } } }).payload.collection.cards;
  };
  const first = cardsOf([a, b]);
  expect(cardsOf([a, b])).toBe(first);
  expect(cardsOf([c, b])[1]).toBe(first[1]);
});

test('of an answer that is being written, a page is sent only what has come since', () => {
  const sender = new LongListSender();
  const receiver = new LongListReceiver();
  const long = '潮水退去以后，'.repeat(200);
  const sent = [long, `${long}灯\ud83d`, `${long}灯\ud83d\ude00还亮着`, `换了一个${long}`].map((partial) => {
    const event: ToPage = { kind: 'event', channel: 'assistant:event', payload: { delta: '灯', partial } };
    const short = JSON.stringify(sender.shorten(event));
    expect(receiver.complete(JSON.parse(short))).toEqual(event);
    return short.length > long.length;
  });
  expect(sent).toEqual([true, false, false, true]);
});
