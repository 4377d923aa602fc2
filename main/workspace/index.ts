export * from './book-files';
export * from './path-guards';
export * from './paths';
