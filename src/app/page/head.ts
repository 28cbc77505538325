// Runs in the document's head, before the body exists.
import { startMotion } from '../../ui/page/index.ts';

startMotion(window.api);
