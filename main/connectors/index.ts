export type { KbConnectorRecord } from './records';
export type { ConnectorService } from './service';
export { startConnectors } from './start';
