// The bridge script: it runs before the page's first script and publishes `api`, and nothing else.
import { systemClock } from '../../base/clock.ts';
import { connect } from '../../shell/page/index.ts';
import { createApi } from '../api.ts';

if (window === window.top)
  Object.defineProperty(window, 'api', { value: createApi(connect(), systemClock), enumerable: true });
