export const THEME_MODES = ['harebloom', 'bamboo', 'iris', 'light', 'sepia', 'dark'] as const;

export type ThemeMode = (typeof THEME_MODES)[number];

export const DEFAULT_THEME: ThemeMode = 'harebloom';

export const isThemeMode = (value: unknown): value is ThemeMode => (THEME_MODES as readonly unknown[]).includes(value);
