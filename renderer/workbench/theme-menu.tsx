export const ThemeMenu = () => null;
