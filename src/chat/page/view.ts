/*
 * Looks up the element of the chat view at each call, not at import.
 */
import { $ } from '../../ui/page/index.ts';

export const chatView = () => $('chat');
