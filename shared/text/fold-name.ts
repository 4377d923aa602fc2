/** For comparing names that people type. File names from a Mac have "é" and "が" as two characters, which no text does. */
export const foldName = (text: string) => text.normalize().toLowerCase();
