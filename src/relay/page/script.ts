// The bridge script of the engine's page, and the only code there.
import { connect } from '../../shell/page/index.ts';
import { startRelayPage } from './index.ts';

if (window === window.top) startRelayPage(connect());
