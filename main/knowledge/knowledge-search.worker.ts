import { workerData } from 'node:worker_threads';
import { offer } from '../remote';
import { createKnowledgeSearch } from './searching';

offer(createKnowledgeSearch(workerData));
