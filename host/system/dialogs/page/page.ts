import { askHost, finish } from './elements';
import { showMessage } from './message';
import { showPicker } from './picker';

const isDark = matchMedia('(prefers-color-scheme: dark)').matches;
document.documentElement.dataset.theme = isDark ? 'dark' : 'harebloom';
document.addEventListener('keydown', (event) => {
  if (event.key === 'Escape' && !event.isComposing) finish(null);
});
askHost('page').then((page) => (page.kind === 'message' ? showMessage(page) : showPicker(page)));
