import { createNovelApi } from './novel-api';

void createNovelApi;
