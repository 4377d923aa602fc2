import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { MarkdownText } from './markdown';

const drawn = (content: string) => renderToStaticMarkup(<MarkdownText content={content} />);

test.each(['>', '> - ', '1. ', '+ ', '**a ', '*a **b ', 'a\n---\n'])(
  'a model that goes on with %j for ever leaves the conversation on the screen',
  (piece) => {
    const text = `${piece.repeat(5000)}雨${piece.includes('*') ? ' b** c*'.repeat(5000) : ''}`;
    expect(drawn(`**前**\n\n${text}`)).toMatch(/<strong>前<\/strong><\/p><p>[^<]*雨/);
  },
);

test('long lists and tables of everyday answers are shown as such', () => {
  const list = drawn('- **林舟**：守*灯*的人，见[[雪城]]\n'.repeat(200));
  expect(list.match(/<li>/g)).toHaveLength(200);
  expect(drawn('> 一\n>> 二\n>> - 三\n>>   1. 四')).toContain('<li>四</li>');
});

test.each([
  ['**注意：**别上塔', '<strong>注意：</strong>别上塔'],
  ['她说**“灯灭了。”**然后走了', '她说<strong>“灯灭了。”</strong>然后走了'],
  ['**“甲”**和**“乙”**', '<strong>“甲”</strong>和<strong>“乙”</strong>'],
  ['**步骤一：**AI *（草稿）*生成', '<strong>步骤一：</strong>AI <em>（草稿）</em>生成'],
  ['[**注：**见](https://a.test)此', '<strong>注：</strong>见</a>此'],
  ['守***灯***的人，**守*灯：*者**', '守<em><strong>灯</strong></em>的人，<strong>守<em>灯：</em>者</strong>'],
  ['三 * 四 ** 五，`**注：**此`，\\*星*', '三 * 四 ** 五，<code>**注：**此</code>，*星*'],
  ['[旁白]: 夜色如墨。\n[温伯]: 上不去。', '<p>[旁白]: 夜色如墨。</p>\n<p>[温伯]: 上不去。</p>'],
  [
    '见[潮汐表][1]\n\n[1]: https://a.test/潮',
    '<a href="https://a.test/%E6%BD%AE" target="_blank" rel="noreferrer">潮汐表</a></p></div>',
  ],
  ['a**"b"**c', 'a**&quot;b&quot;**c'],
  ['第10~12章，约3~5千字，~~不写~~', '第10~12章，约3~5千字，<del>不写</del>'],
  ['金币*100，【铁剑】*1，*大*礼包', '金币*100，【铁剑】*1，<em>大</em>礼包'],
  ['雨停了。\n~~~~~~\n天*亮*了。\n~~~js\nx\n~~~', '<hr/><p>天<em>亮</em>了。</p>\n<pre><code class="language-js">x'],
  ['我***，你***！→_→，-_-，__大__', '我***，你***！→_→，-_-，<strong>大</strong>'],
  ['“去哪儿？”\n“**上塔**。”\n- 一\n二', '“去哪儿？”<br/>\n“<strong>上塔</strong>。”</p>\n<ul>\n<li>一<br/>\n二</li>'],
  [
    '见https://a.test/潮。再看www.b.test，',
    '见<a href="https://a.test/%E6%BD%AE" target="_blank" rel="noreferrer">https://a.test/潮</a>。再看<a href="http://www.b.test" target="_blank" rel="noreferrer">www.b.test</a>，',
  ],
])('%s', (content, shown) => expect(drawn(content)).toContain(shown));
