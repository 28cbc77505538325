import { systemClock } from '../base/clock.ts';
import { completionState } from './completion.ts';
import { createCounter, enMarcha, esPlantilla, esperaMs, SIN_AVANCE_MAX, sigue, valido } from './counter.ts';
import { objetivoContable } from './objective/detector.ts';
import { empujon, texto } from './texts.ts';

const { nuevo, avanza, sinNoticias, cierra } = createCounter(systemClock);

/**
 * All functions of long plans. Frozen, because they decide whether a task counts as done: no other code may replace or
 * wrap a member.
 */
export const PLAN_LARGO = Object.freeze({
  completionState,
  nuevo,
  valido,
  avanza,
  sinNoticias,
  sigue,
  enMarcha,
  cierra,
  esPlantilla,
  esperaMs,
  texto,
  empujon,
  objetivoContable,
  SIN_AVANCE_MAX,
});
