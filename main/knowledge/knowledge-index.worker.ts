import { workerData } from 'node:worker_threads';
import { offer, tell } from '../remote';
import { createKnowledgeIndex } from './indexing';

offer(createKnowledgeIndex(workerData, tell));
