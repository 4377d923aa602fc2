export { listBookshelfCatalog } from './catalog';
export { createDemoVaultWorkspace, seedDemoBookInDefaultPrimaryVault } from './default-vault';
export { registerBookshelfIpcHandlers } from './operations';
export { assertRegisteredBookshelfBook, forgetBook, listBookshelfBookRoots } from './shelf';
