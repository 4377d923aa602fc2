export { listBookshelfCatalog, type ShelfSources } from './catalog';
export { createDemoVaultWorkspace, seedDemoBookInDefaultPrimaryVault } from './default-vault';
export { type BookshelfServices, type OpenWorkspace, registerBookshelfIpcHandlers } from './operations';
export { assertRegisteredBookshelfBook, listBookshelfBookRoots, resolvePrimaryVaultPath } from './shelf';
