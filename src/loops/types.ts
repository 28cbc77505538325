import type { LoopTypeId } from './records.ts';

export interface LoopType {
  id: LoopTypeId;
  name: string;
  desc: string;
  /** Examples, for the form alone. */
  ex: readonly string[];
  /** The skills that are chosen along with the type. */
  skills: readonly string[];
}

const STATELESS: LoopType = {
  id: 'stateless',
  name: 'Sin estado (repetir hasta lograrlo)',
  desc:
    'Repite la MISMA tarea hasta que se cumple un criterio comprobable. No aprende entre pasadas: sólo insiste hasta ' +
    'que la comprobación pasa.',
  ex: ['Que todos los tests pasen', 'Arreglar un bug hasta que deje de reproducirse', 'Dejar un despliegue verde'],
  skills: ['codex-review'],
};

export const LOOP_TYPES: readonly LoopType[] = [
  STATELESS,
  {
    id: 'learning',
    name: 'De aprendizaje (mejora una skill)',
    desc: 'Ejecuta una skill o un flujo, observa cómo ha ido y la mejora, dejando por escrito lo aprendido en cada ronda.',
    ex: ['Pulir una skill que usas a diario', 'Afinar un prompt de publicación', 'Mejorar un flujo de revisión'],
    skills: ['skill-improver'],
  },
  {
    id: 'multiagent',
    name: 'Multi-agente (consejo de revisores)',
    desc:
      'Varios revisores con distinta mirada (datos, dominio, seguridad, estilo) revisan a la vez y un coordinador ' +
      'aplica sus correcciones.',
    ex: [
      'Revisar un texto o una web desde varios ángulos',
      'Auditar una decisión técnica',
      'Validar contenido antes de publicar',
    ],
    skills: ['fact-checker', 'safety-critic', 'style-critic'],
  },
  {
    id: 'verification',
    name: 'De verificación (implementa y puntúa)',
    desc: 'Un agente implementa y otro puntúa el resultado con una rúbrica; el primero sigue hasta subir la nota.',
    ex: ['Subir la calidad de un módulo', 'Cumplir una rúbrica de accesibilidad', 'Endurecer código antes de publicar'],
    skills: ['thermonuclear-review'],
  },
  {
    id: 'workflow',
    name: 'De mejora del flujo (se mejora a sí mismo)',
    desc: 'Además de hacer la tarea, revisa CÓMO la ha hecho y propone mejoras del propio bucle en cada iteración.',
    ex: [
      'Montar una app por partes mejorando el método',
      'Optimizar un proceso repetitivo',
      'Reducir pasos inútiles de un flujo',
    ],
    skills: ['process-optimizer'],
  },
];

export const loopTypeOf = (id: string | null | undefined): LoopType =>
  LOOP_TYPES.find((type) => type.id === id) ?? STATELESS;
