import type { Reporter } from 'vitest/node';

/** In CI a window on a busy machine gets a second try. */
export const SECOND_TRY = process.env.CI ? 1 : 0;

/** Names each test that needed it: the fault it met may be a rare one of the application's. */
export const tellSecondTries: Reporter = {
  onTestRunEnd(modules) {
    for (const module of modules) {
      for (const test of module.children.allTests()) {
        if (test.diagnostic()?.retryCount) console.log(`Tried again: ${module.relativeModuleId} > ${test.fullName}`);
      }
    }
  },
};
