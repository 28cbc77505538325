// Runs before every test file.
import { aroundEach } from 'vitest';
import { hearFaults } from '../src/base/faults.ts';
import { failFor, withoutFaults } from './told-faults.ts';

hearFaults(failFor);

aroundEach((runTest, { task }) => withoutFaults(task.name, runTest));
