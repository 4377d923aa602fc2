import { wrapKbExternalData } from './outside-text';
import { KbConnectorStore } from './store';

/** The connectors with all that can be asked of them. */
export type ConnectorService = ReturnType<typeof openConnectors>;

export function openConnectors(...given: ConstructorParameters<typeof KbConnectorStore>) {
  const store = new KbConnectorStore(...given);
  return Object.assign(store, { wrapKbExternalData });
}
