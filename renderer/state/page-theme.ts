import { DEFAULT_THEME, isThemeMode, type ThemeMode } from '#shared/themes';

const STORAGE_KEY = 'quilvane:theme';

/** Stands in until the settings are read, so that a dark room is not lit up by every new window. */
export function lastTheme(): ThemeMode {
  try {
    const kept = localStorage.getItem(STORAGE_KEY);
    return isThemeMode(kept) ? kept : DEFAULT_THEME;
  } catch {
    return DEFAULT_THEME;
  }
}

export function showTheme(theme: ThemeMode): void {
  document.documentElement.dataset.theme = theme;
  try {
    localStorage.setItem(STORAGE_KEY, theme);
  } catch {}
}
