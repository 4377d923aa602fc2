export { computeIntegrityMac, resolveIntegrityKey, verifyIntegrityMac } from './integrity';
export { openCheckpointLedger } from './ledger';
export { moveCheckpointLedger, renameInClosedLedger, setLeftoverAside } from './move';
export { fileChangeOf } from './record';
