import { button, element, finish, icon } from './elements';
import type { MessagePage } from './protocol';

/** A text with its buttons; the default one has the focus, so Enter presses it. */
export function showMessage({ type, message, detail, buttons, defaultButton }: MessagePage): void {
  const choices = buttons.map((label, index) =>
    button(label, () => finish(index), index === defaultButton ? 'is-primary' : ''),
  );
  document.body.append(
    element(
      'main',
      { className: 'message' },
      icon(type === 'info' || type === 'question' ? 'info' : 'warning'),
      element('div', {}, element('p', { id: 'message' }, message), ...(detail ? [details(detail)] : [])),
    ),
    element('footer', {}, ...choices),
  );
  document.body.role = 'alertdialog';
  document.body.setAttribute('aria-labelledby', 'message');
  document.body.setAttribute('aria-describedby', 'detail');
  choices[defaultButton]?.focus();
}

const details = (text: string) => element('p', { className: 'detail', id: 'detail' }, text);
