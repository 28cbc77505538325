// One dictation at a time for the whole page, from the shortcut that starts it to whatever ends it.
import { attemptAsync } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import { APP_NAME } from '../../../base/product.ts';
import { holdToast, showToast, t } from '../../../ui/page/index.ts';
import type { DictationEvent } from '../../channels.ts';
import { outside } from '../outside.ts';
import { dictationTarget, takesText } from './target.ts';
import { createWriter, type Writer } from './writer.ts';

const FIELD_CHECK_MS = 400;
const READING_MS = 6000;
const NO_SYSTEM_DICTATION = `Enable Dictation in System Settings → Keyboard, and allow ${APP_NAME} under Accessibility`;

interface Dictation {
  dictTarget: HTMLElement;
  /** The program was asked for and has not been reported stopped. Only then are events this dictation's own. */
  dictProc: boolean;
  dictReady: boolean;
  writer: Writer;
  stopWatching: Cancel;
  /** Hides the notice, which stays for as long as the microphone is on. */
  hideNotice?: Cancel;
}

let dictOn: Dictation | undefined;
let subscribed = false;
/** The answer to the last stop. After it, nothing more of that program is on the way. */
let lastStop: Promise<unknown> | undefined;

function end(how: 'finish' | 'leave'): void {
  const dictation = dictOn;
  if (!dictation) return;
  dictOn = undefined;
  dictation.stopWatching();
  dictation.hideNotice?.();
  if (dictation.dictProc) lastStop = attemptAsync(() => outside.api.dictateStop());
  dictation.writer.end(how);
}

const stopOurDictation = () => end('finish');

/** Ends a dictation whose field has gone out of view: the microphone must not stay on. The draft stays as it was. */
function endOutOfSight(): void {
  if (!dictOn || takesText(dictOn.dictTarget)) return;
  end('leave');
  showToast('Dictado detenido');
}

async function fallbackDictation(target = dictationTarget()): Promise<void> {
  target?.focus();
  const answer = await attemptAsync(() => outside.api.triggerDictation());
  if (!answer?.ok) showToast(answer?.error || NO_SYSTEM_DICTATION, READING_MS);
}

function fail({ dictReady, dictTarget }: Dictation, error?: string): void {
  stopOurDictation();
  if (dictReady) showToast(error || 'Dictation error', READING_MS);
  else void fallbackDictation(dictTarget);
}

function hear(event: DictationEvent): void {
  const dictation = dictOn;
  if (!dictation?.dictProc) return;
  if (event.type === 'ready') {
    dictation.dictReady = true;
    dictation.hideNotice ??= holdToast(t('recording'));
  } else if (event.type === 'error') fail(dictation, event.error);
  else if (event.type === 'stopped') {
    dictation.dictProc = false;
    dictation.hideNotice?.();
  } else dictation.writer.write(event);
}

async function startProgram(dictation: Dictation): Promise<void> {
  await lastStop;
  if (dictation !== dictOn) return;
  dictation.dictProc = true;
  const answer = await attemptAsync(() => outside.api.dictateStart());
  if (answer?.ok || dictation !== dictOn) return;
  dictation.dictProc = false;
  fail(dictation);
}

function toggleDictation(targetInput?: HTMLElement | null): void {
  if (!subscribed) outside.api.onDictateEvent(hear);
  subscribed = true;
  if (dictOn) {
    stopOurDictation();
    return;
  }
  const dictTarget = targetInput ?? dictationTarget();
  if (!dictTarget) return;
  dictTarget.focus();
  dictOn = {
    dictTarget,
    dictProc: false,
    dictReady: false,
    writer: createWriter(dictTarget),
    stopWatching: outside.clock.every(FIELD_CHECK_MS, endOutOfSight),
  };
  void startProgram(dictOn);
}

/** The shortcut's action. It stops a dictation also where it would find no field to start one. */
export const dictateIntoField = () => toggleDictation();
