import { defineConfig } from 'vitest/config';

if (!process.env.ZUV_SCRATCH)
  throw new Error('Run the tests with `npm test`: it keeps them away from your home folder.');

const END_TO_END = '**/*.e2e.test.ts';

const PATIENT = { poll: { timeout: 15_000, interval: 25 } };

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{src,test,tools}/**/*.test.ts'],
          exclude: [END_TO_END],
          testTimeout: 30_000,
          expect: PATIENT,
        },
      },
      {
        test: {
          name: 'e2e',
          include: [`{src,test,tools}/${END_TO_END}`],
          sequence: { groupOrder: 1 },
          maxWorkers: Number(process.env.ZUV_TEST_WINDOWS) || 2,
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: PATIENT,
        },
      },
    ],
  },
});
