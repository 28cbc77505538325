import { systemClock } from '../../base/clock.ts';
import { startPage } from '../page.ts';

startPage({ api: window.api, storage: localStorage, clock: systemClock });
