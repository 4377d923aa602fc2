export * from './board-versions';
export * from './card-validation';
export * from './cards';
export * from './file-facts';
export * from './prefs';
export * from './renamed-links';
