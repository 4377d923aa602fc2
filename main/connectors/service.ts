import type { KbOnboardResult } from '#shared/records/connectors';
import type { BookKey } from '../sources';
import { localReads } from './local/reader';
import { type Onboarding, onboardKbConnector } from './onboarding/onboard';
import { buildKbConnectorProfilesPrompt } from './onboarding/profiles-prompt';
import { wrapKbExternalData } from './outside-text';
import { queryExternalKbConnector } from './query';
import { KbConnectorStore } from './store';

export interface ConnectorServices extends Omit<Onboarding<ConnectorService>, 'connectorStore'> {
  userData: string;
  vault: ConstructorParameters<typeof KbConnectorStore>[1];
  onChanged(): unknown;
}

/** The connectors with all that can be asked of them. */
export class ConnectorService extends KbConnectorStore {
  readonly exploreConnectorDir = localReads.exploreConnectorDir;
  readonly grepConnectorFiles = localReads.grepConnectorFiles;
  readonly readConnectorFileSlice = localReads.readConnectorFileSlice;
  readonly inspectSqliteDatabase = localReads.inspectSqliteDatabase;
  readonly querySqliteReadOnly = localReads.querySqliteReadOnly;
  readonly queryExternalKbConnector = queryExternalKbConnector;
  readonly wrapKbExternalData = wrapKbExternalData;

  readonly #onboardings = new Map<string, Promise<KbOnboardResult>>();

  constructor(private readonly services: ConnectorServices) {
    super(services.userData, services.vault, services.onChanged);
  }

  buildKbConnectorProfilesPrompt(bookKey: BookKey): Promise<string> {
    return buildKbConnectorProfilesPrompt(this, bookKey);
  }

  /** Whoever asks again while a guide is being made waits for it: two at once would take each other for a change. */
  onboard(id: string, bookKey: BookKey): Promise<KbOnboardResult> {
    const onboarding =
      this.#onboardings.get(id) ??
      onboardKbConnector({ ...this.services, connectorStore: this }, id, bookKey).finally(() =>
        this.#onboardings.delete(id),
      );
    this.#onboardings.set(id, onboarding);
    return onboarding;
  }
}
