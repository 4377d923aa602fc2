import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { AssistantMarkdown } from './markdown';

const drawn = (content: string) => renderToStaticMarkup(<AssistantMarkdown content={content} />);

test.each(['>', '> - ', '1. ', '+ ', '**a ', '*a **b '])(
  'a model that goes on with %j for ever leaves the conversation on the screen',
  (piece) => {
    const text = `${piece.repeat(5000)}雨${' b** c*'.repeat(5000)}`;
    expect(drawn(`**前**\n\n${text}`)).toMatch(/<strong>前<.*雨/s);
  },
);

test('long lists and tables of everyday answers are shown as such', () => {
  const list = drawn('- **林舟**：守*灯*的人，见[[雪城]]\n'.repeat(200));
  expect(list.match(/<li>/g)).toHaveLength(200);
  expect(drawn('> 一\n>> 二\n>> - 三\n>>   1. 四')).toContain('<li>四</li>');
});
