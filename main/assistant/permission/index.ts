export {
  applyEntryManuscriptPermission,
  getManuscriptEditPermissionState,
  isManuscriptWriteChannelIsolated,
} from './entry-permission';
export { createManuscriptPermissionStore } from './store';
