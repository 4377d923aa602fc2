import { offer } from '../../remote';
import { listExportVolumes } from './chapters';
import { exportBook, previewBookExport } from './export-book';

const functions = { listExportVolumes, previewBookExport, exportBook };
/** A whole book is read and written here, so that nobody else has to wait for it. */
export type BookExport = typeof functions;

offer(functions);
