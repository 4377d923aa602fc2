import { askHost, finish } from './elements';
import { showMessage } from './message';
import { showPicker } from './picker';

// The program's pages keep their theme here.
document.documentElement.dataset.theme = localStorage.getItem('quilvane:theme') ?? 'harebloom';
document.addEventListener('keydown', (event) => {
  if (event.key === 'Escape' && !event.isComposing) finish(null);
});
askHost('page').then((page) => (page.kind === 'message' ? showMessage(page) : showPicker(page)));
