import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { browserFolderOf } from '../../src/shell/main/index.ts';
import { attach as attachTo, DEBUGGING_PORT } from '../attach.ts';

/** The environment under which `attach` works. */
export const DEBUGGABLE = { ZUV_BROWSER_ARGS: DEBUGGING_PORT };

/** Playwright's hold on the fixture's window, until the test ends. */
export async function attach(profile: string): Promise<Page> {
  const { browser, page } = await attachTo(browserFolderOf(profile));
  onTestFinished(() => browser.close());
  return page;
}
