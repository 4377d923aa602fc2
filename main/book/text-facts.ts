import { countNovelNetWords } from '#shared/text/net-words';

/** What one reading of a document tells. Another fact is another field here and in `factsOf`. */
export interface TextFacts {
  words: number;
}

export const factsOf = (text: string): TextFacts => ({ words: countNovelNetWords(text) });

/** To be raised whenever `factsOf` tells more or something else: all that was kept is then forgotten. */
export const FACTS_VERSION = 1;
