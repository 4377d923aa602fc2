export { computeIntegrityMac, resolveIntegrityKey, verifyIntegrityMac } from './integrity';
export { CheckpointLedger } from './ledger';
export { moveCheckpointLedger, renameInClosedLedger, setLeftoverAside } from './move';
export type { BeforeWriteInfo } from './record';
export { interruptionNote, lostAnswer } from './recover';
