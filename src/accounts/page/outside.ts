import type { PageContext } from '../../bridge/page/index.ts';

export interface SignInPorts {
  showChat(): void;
  /** Shows the sign-in. The chats stay as they are behind it. */
  showSignIn(): void;
}

/** Filled by `start`. */
export const outside = {} as PageContext & SignInPorts;
