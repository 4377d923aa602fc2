import { workerData } from 'node:worker_threads';
import { offer } from '../../remote';
import { createBookScans } from '.';

offer(createBookScans(workerData));
