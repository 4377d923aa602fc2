import type { StoreApi } from 'zustand';
import type { WorkspaceState } from './types';

export type GetState = StoreApi<WorkspaceState>['getState'];
export type SetState = StoreApi<WorkspaceState>['setState'];
