import type { Api } from '../../bridge/api.ts';

/** Pauses every animation while nobody can see it. Runs in the head, before there is a body. */
export function startMotion(api: Pick<Api, 'onMotionActive'>): void {
  const marks = document.documentElement.classList;
  const followVisibility = () => marks.toggle('zuv-motion-paused', document.hidden || !document.hasFocus());

  document.addEventListener('visibilitychange', followVisibility);
  window.addEventListener('focus', followVisibility);
  window.addEventListener('blur', followVisibility);
  document.addEventListener(
    'DOMContentLoaded',
    () => {
      followVisibility();
      api.onMotionActive((active) => marks.toggle('zuv-window-inactive', !active));
    },
    { once: true },
  );
  followVisibility();
}
