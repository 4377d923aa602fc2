// Runs in the host's own dialogs: they keep the browser out as every page does.
import type { EditCommand } from '#shared/page-channel';
import { keepBrowserOut } from './manners';

declare const HOST: { platform: string };
declare function edit(command: EditCommand): void;

keepBrowserOut(HOST.platform, { openWindow: () => {}, edit, quit: () => {} });
