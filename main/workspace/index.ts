export * from './access';
export * from './book-files';
export * from './modes';
export * from './order';
export * from './path-guards';
export * from './paths';
export * from './rel-paths';
