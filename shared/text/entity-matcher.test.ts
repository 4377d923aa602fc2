import { describe, expect, test } from 'vitest';
import type { EntityTerm } from '../records/book';
import {
  compileEntityMatcher,
  type EntityMatchOptions,
  findEntityMatchesInText,
  findFirstEntityOccurrencesInText,
} from './entity-matcher';

const entity = (term: string, note = term): EntityTerm => ({
  term,
  relPath: `长夜/人物/${note}.md`,
  bookRelPath: `人物/${note}.md`,
  title: note,
  kind: 'character',
  summary: '',
  aliases: [],
});
const people = [entity('林海城'), entity('阿海', '林海'), entity('Tom'), entity('林海'), entity('林')];

/** The text with every match in 「」. */
function marked(text: string, options?: EntityMatchOptions, entities = people): string {
  let [shown, end] = ['', 0];
  for (const { from, to } of findEntityMatchesInText(text, compileEntityMatcher(entities), options)) {
    shown += `${text.slice(end, from)}「${text.slice(from, to)}」`;
    end = to;
  }
  return shown + text.slice(end);
}

describe('mentions', () => {
  test.each([
    ['林海城外，林海外，林外', '「林海城」外，「林海」外，林外'],
    ['汤姆Tom说“TOM”tom', '汤姆「Tom」说“「TOM」”「tom」'],
    ['Tommy _Tom Tom1 éTom', 'Tommy _Tom Tom1 é「Tom」'],
    ['[[林海]]![[林海]]林[[x]]海（林海）林海', '[[林海]]![[林海]]林[[x]]海（林海）「林海」'],
    ['\uFEFF---\r\na: 林海\r\n---\r\n林海', '\uFEFF---\r\na: 林海\r\n---\r\n「林海」'],
    ['---\n---\n林海', '---\n---\n「林海」'],
    ['`林海`林海``林海`', '`林海`「林海」``「林海」`'],
    ['`林海`` 林海` 林海 ``林海', '`林海`` 林海` 「林海」 ``「林海」'],
    ['```\r\n林海\n~~~\n````  \n林海', '```\r\n林海\n~~~\n````  \n「林海」'],
    ['```js `林海`\n林海', '```js `林海`\n「林海」'],
    ['林海\n~~~我是分割线~~~\n林海', '「林海」\n~~~我是分割线~~~\n「林海」'],
    ['`林海\n林海`', '`「林海」\n「林海」`'],
  ])('%j', (text, found) => expect(marked(text)).toBe(found));

  test('in prompts are skipped as the syntax says', () => {
    expect(marked('（林海）((林海))', { expansionOptions: { syntax: 'double' } })).toBe('（「林海」）((林海))');
  });

  test('never lead a note to itself but to the next of the same name', () => {
    const [elder, younger] = [entity('小林', '甲'), entity('小林', '乙')];
    const found = (selfRelPath?: string) =>
      findEntityMatchesInText('小林', compileEntityMatcher([elder, younger]), { selfRelPath });
    expect(found()).toEqual([{ from: 0, to: 2, entity: elder }]);
    expect(found('长夜\\人物\\甲.md')[0]?.entity).toBe(younger);
    expect(found('人物/甲.md')[0]?.entity).toBe(younger);
  });

  test('are not sought in the name of the note itself', () => {
    const sanfeng = entity('张三丰');
    const options = { selfRelPath: sanfeng.relPath };
    expect(marked('张三丰见张三', options, [sanfeng, entity('张三')])).toBe('张三丰见「张三」');
    expect(marked('张三丰见张三', options, [sanfeng, entity('张三丰', '徒弟'), entity('张三')])).toBe(
      '「张三丰」见「张三」',
    );
  });

  test('count once for a note, by whichever name comes first', () => {
    const first = findFirstEntityOccurrencesInText('阿海和Tom，林海和tom', compileEntityMatcher(people));
    expect(first.map((match) => [match.from, match.entity.term])).toEqual([
      [0, '阿海'],
      [3, 'Tom'],
    ]);
  });
});
