// The icon in the tray: whether agents work, what is left of the main model's plan, and whether it burns too fast.
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { APP_NAME } from '../../../base/product.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Tray } from '../../../shell/index.ts';
import type { Accounts } from '../index.ts';
import type { UsagePorts } from '../usage/index.ts';
import { createBurnMonitor } from './burn.ts';
import { alarmMark, colourfulMark } from './mark.ts';
import { type PlanUse, tooltipOf, tooltipWithoutUse, usedPercent, useOf, WORKING } from './texts.ts';
import { createWebUsage } from './web-usage/index.ts';

export interface TrayIcon {
  /** The icon at rest, as a PNG. */
  idleImage(): Uint8Array;
  /** Takes the tray that shows the icon. From then on the icon follows the usage. */
  attach(tray: Tray): void;
  showBusy(busy: boolean): void;
  /** What the usage readings call. */
  usage: UsagePorts['tray'];
  /** Begins to read the accounts web service. Only on the local platform. */
  startTrayUsagePoller(): void;
}

const IDLE_SHIFT = 0.28;
/** The icon moves twice a second and no more: what a frame costs is the window's drawing. */
const FRAMES = 9;
const FRAME_PAUSE = 500;
const AFTER_START = 1500;
const BETWEEN_FRAMES = 50;
const BURNING =
  `${APP_NAME} ha detectado que tus tokens se están gastando inusualmente rápido. ` +
  'Te recomendamos hacer una pausa hasta que Claude se normalice.';

/** Makes the icon. The accounts are made after it, because their usage readings call it. */
export function createTrayIcon(context: MainContext, accounts: () => Accounts): TrayIcon {
  const { clock } = context.services;
  const webUsage = createWebUsage(context, {
    alCambiar: () => void updateTrayUsage(),
    excluye: (provider, model, account) => {
      const { modeloEnCuenta, saturadasDe } = accounts().quota;
      return modeloEnCuenta(provider, model, account) === false || saturadasDe(provider, model).has(String(account));
    },
  });
  const burn = createBurnMonitor(() =>
    attempt(() => context.shell.notifications.show({ title: `${APP_NAME} — uso de tokens`, body: BURNING })),
  );
  let tray: Tray | undefined;
  let busy = false;
  let isHot = false;
  let isMoving = false;
  /** The number of the newest reading. The usage is read from files, and only that one counts. */
  let _traySeq = 0;
  const drawnFrames: Uint8Array[] = [];

  const idleImage = () => colourfulMark(IDLE_SHIFT);

  const drawNextFrame = () => drawnFrames.push(colourfulMark(drawnFrames.length / FRAMES));

  function frames(): Uint8Array[] {
    while (drawnFrames.length < FRAMES) drawNextFrame();
    return drawnFrames;
  }

  /** Draws one frame after the other. The first turn need not wait for them, and the main loop is not held up. */
  function drawAhead(): void {
    if (drawnFrames.length === FRAMES) return void tray?.prepare(drawnFrames);
    drawNextFrame();
    clock.after(BETWEEN_FRAMES, drawAhead);
  }

  function drawIcon(): void {
    const moves = busy && !isHot;
    if (!moves) tray?.setImage(isHot ? alarmMark() : idleImage());
    // Once begun, the movement goes on by itself.
    else if (!isMoving) tray?.animate(frames(), FRAME_PAUSE);
    isMoving = moves;
  }

  /** `use` is null where there is no number to show. */
  async function planUse(model: string): Promise<{ use: PlanUse | null; label: string; isFromWeb: boolean }> {
    const fromWeb = context.modes.ZUV_LOCAL ? webUsage.para(model) : undefined;
    if (fromWeb !== undefined) return { use: fromWeb, label: webUsage.etiqueta(model), isFromWeb: true };
    return { use: useOf(model, await accounts().usage.getUsageNow()), label: '', isFromWeb: false };
  }

  async function draw(): Promise<void> {
    if (!tray) return;
    const turn = ++_traySeq;
    // A page that begins has the icon drawn several times, and the usage is read from long logs.
    await context.pageLoaded;
    if (turn !== _traySeq) return;
    const { models } = accounts();
    const model = models.selection.selectedModelMain || models.mejorOpusDeLaApp();
    const { use, label, isFromWeb } = await planUse(model);
    if (turn !== _traySeq) return;
    // Grok's own figure is one of credits, which the title would pass off as a session's.
    const used = use && (isFromWeb || !model.startsWith('grok:')) ? usedPercent(use) : null;
    isHot = used !== null && model.startsWith('claude') && burn.burning();
    drawIcon();
    tray.setTitle(used === null ? '' : ` ${used}%`, isHot);
    if (use) tray.setTooltip(tooltipOf(use, !isFromWeb || use.weekly === null, isHot));
    else if (busy) tray.setTooltip(WORKING);
    else if (isFromWeb) tray.setTooltip(label ? `${APP_NAME} — ${label}` : APP_NAME);
    else tray.setTooltip(tooltipWithoutUse(model));
  }

  const updateTrayUsage = () => attemptAsync(draw);

  return {
    idleImage,
    attach(given) {
      tray = given;
      clock.after(AFTER_START, drawAhead);
    },
    showBusy(next) {
      busy = next;
      drawIcon();
      if (busy) tray?.setTooltip(WORKING);
      else void updateTrayUsage();
    },
    usage: {
      updateTrayUsage: () => void updateTrayUsage(),
      recordUsageSample(session) {
        burn.record(session, clock.now());
        void updateTrayUsage();
      },
      burning: burn.burning,
    },
    startTrayUsagePoller: webUsage.arranca,
  };
}
