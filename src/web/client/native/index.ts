// What stands beside the server's page: its questions for a folder, a provider's sign-in, its menu, and what it opens or
// copies.
import type { AuthAttempt, PageSnapshot } from '../../records.ts';
import { createAuthView } from '../auth-view.ts';
import { make } from '../elements.ts';
import type { Parts } from '../parts.ts';
import { createNativeAction } from './action.ts';
import { createFolders } from './folders.ts';
import { type Overlay, openOverlay } from './layer.ts';
import { createMenu } from './menu.ts';
import { createOffers } from './offers.ts';

const CUT = 'El servidor ha empezado de nuevo, y la conexión con el proveedor se ha cortado. Vuelve a iniciarla.';

type State = Pick<PageSnapshot, 'native' | 'auth' | 'links' | 'menu' | 'controller'>;

export function createNative(parts: Parts) {
  const { state } = parts;
  const act = createNativeAction(parts);
  const folders = createFolders(parts, act);
  const menu = createMenu(parts, act);
  const offers = createOffers(parts, act);
  /** The sign-in under way. What is typed there outlives a line that breaks. */
  let signIn: (ReturnType<typeof createAuthView> & { id: string; epoch: string; host: HTMLElement }) | undefined;
  let overlay: Overlay | undefined;
  let last: State | undefined;

  function hideSignIn(): void {
    overlay?.close();
    overlay = undefined;
  }

  function forgetSignIn(): void {
    hideSignIn();
    signIn = undefined;
  }

  function showSignIn(auth: AuthAttempt): void {
    if (!signIn) {
      const host = make('section');
      signIn = { id: auth.id, epoch: state.epoch, host, ...createAuthView(host, auth, act) };
    }
    overlay ??= openOverlay(parts, auth.title, [signIn.host], signIn.cancel);
    signIn.update(auth);
  }

  function endSignIn(): void {
    const isCut = signIn && signIn.epoch !== state.epoch;
    // Whoever is at the provider's page reads of this when he is back here.
    if (isCut && !state.isController) return;
    if (isCut) parts.tools.notice(CUT);
    signIn = undefined;
  }

  /** Follows the server's state. Only a tab that may answer is asked. */
  function follow(snapshot: State): void {
    last = snapshot;
    const { native, auth, menu: items } = snapshot;
    menu.follow(items);
    if (!auth) endSignIn();
    else if (signIn?.id !== auth.id) forgetSignIn();
    if (auth && state.isController) showSignIn(auth);
    else hideSignIn();
    folders.follow(state.isController ? native : null);
    offers.follow(snapshot);
  }

  /** Hides what asks something: control has gone. */
  function pause(): void {
    hideSignIn();
    folders.follow(null);
  }

  return {
    /** What stands in the tools. */
    elements: { menu: menu.list, offers: offers.box },
    /** Whether a choice in the menu has no answer yet. */
    isActing: menu.isActing,
    follow,
    pause,

    /** Asks again: control is back, and the server may have nothing new to tell. */
    resume: () => last && follow(last),

    end(): void {
      pause();
      menu.end();
      offers.end();
      signIn = undefined;
      last = undefined;
    },
  };
}

export type Native = ReturnType<typeof createNative>;
