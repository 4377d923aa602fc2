import { Annotation } from '@codemirror/state';

/**
 * Marks a transaction that did not come from the writer's hands in this view: a change made elsewhere,
 * or a restored version. It is not reported as an edit.
 */
export const externalSyncAnnotation = Annotation.define<boolean>();
