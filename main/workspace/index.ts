export * from './path-guards';
export * from './paths';
