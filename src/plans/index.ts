import { systemClock } from '../base/clock.ts';
import {
  completionState,
  createCounter,
  empujon,
  enMarcha,
  esPlantilla,
  esperaMs,
  SIN_AVANCE_MAX,
  sigue,
  texto,
  valido,
} from './counter.ts';
import { objetivoContable } from './objective/detector.ts';

const { nuevo, avanza, sinNoticias, cierra } = createCounter(systemClock);

/** Frozen, because it decides whether a task counts as done: no other code may replace or wrap a member. */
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
