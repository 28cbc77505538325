export { dictationTarget } from './target.ts';
export { dictateIntoField, fallbackDictation, stopOurDictation, toggleDictation } from './toggle.ts';
