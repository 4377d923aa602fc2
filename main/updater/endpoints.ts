/**
 * Where this program's new versions are published. Nothing is published yet, so these are names that nobody can own:
 * an account longer than GitHub allows, and hosts below a top-level domain that never exists. Behind an invented name a
 * stranger could offer "updates".
 */
const APP_REPO_OWNER = 'no-account-can-have-this-name-because-it-is-too-long';
const APP_REPO_NAME = 'quilvane';
/** Proxies that fetch the complete GitHub address written after them. */
export const APP_DEFAULT_DOMESTIC_MIRROR_PREFIXES = ['https://mirror-1.invalid/', 'https://mirror-2.invalid/'];
/** A folder of our own with the newest release, without a slash at the end. Undefined while there is none. */
export const APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL: string | undefined = undefined;

const GITHUB_WEB_HOST = 'github.com';
const GITHUB_API_HOST = 'api.github.com';
/** The hosts from which GitHub itself serves pages, answers and files, and our own. */
export const AUTHORITATIVE_HOSTS: readonly string[] = [
  GITHUB_WEB_HOST,
  GITHUB_API_HOST,
  'objects.githubusercontent.com',
  'release-assets.githubusercontent.com',
  'github-releases.githubusercontent.com',
  ...(APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL ? [new URL(APP_DEFAULT_OFFICIAL_UPDATE_BASE_URL).hostname] : []),
];

const APP_REPO_PATH = `/${APP_REPO_OWNER}/${APP_REPO_NAME}`;
export const APP_REPO_URL = `https://${GITHUB_WEB_HOST}${APP_REPO_PATH}`;
export const APP_RELEASES_URL = `${APP_REPO_URL}/releases`;
/** GitHub leads from here to the files of the newest release. */
export const APP_LATEST_RELEASE_DOWNLOAD_BASE_URL = `${APP_RELEASES_URL}/latest/download`;
export const APP_LATEST_RELEASE_API_URL = `https://${GITHUB_API_HOST}/repos${APP_REPO_PATH}/releases/latest`;
