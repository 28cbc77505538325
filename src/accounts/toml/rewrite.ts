// Sets the model and the effort of a Codex configuration, and keeps every other character.
import { type EffortLevel, levelForMini, namesMiniModel } from '../effort-levels.ts';
import type { ModelId } from '../records.ts';
import { analizaToml, keyIsCode, mapaDeCodigo } from './lines.ts';

export interface PinnedConfig {
  text: string;
  modelLine: string | undefined;
  effortLine: string;
}

const BYTE_ORDER_MARK = '\uFEFF';

/**
 * Characters that no id can be written with. Escaping them would keep it inside its string, but the file would never
 * count as simple again.
 */
const UNFIT_FOR_STRING = /["'\\\p{Cc}\p{Cs}]/u;

const levelForFile = (text: string, level: EffortLevel) => (namesMiniModel(text) ? levelForMini(level) : level);

/** Sets `model_reasoning_effort` wherever it is a key: bare, quoted, dotted, or in an inline table. */
export function normalizaEsfuerzoToml(texto: string, nivel: EffortLevel): string {
  const code = mapaDeCodigo(texto);
  const level = levelForFile(texto, nivel);
  // The value is read only behind a real key: behind one in a comment it could swallow a real one.
  const keys = /(?<![^\s{,.])(["']?)model_reasoning_effort\1/g;
  // Only triple quotes cross a line end, so that a half-typed value does not take the lines below along.
  const value = /[ \t]*=[ \t]*(?:""".*?"""|'''.*?'''|"[^"\n]*"|'[^'\n]*'|[^\s,}]+)/sy;
  let result = '';
  let done = 0;
  for (const { 0: key, index } of texto.matchAll(keys)) {
    value.lastIndex = index + key.length;
    if (index < done || !keyIsCode(texto, code, index) || !value.test(texto)) continue;
    result += `${texto.slice(done, index)}${key} = "${level}"`;
    done = value.lastIndex;
  }
  return result + texto.slice(done);
}

/** Pins both in a text that `tomlSencillo` accepts. They lead the file; without a model, its own line stays. */
export function pinModelAndEffort(config: string, model: ModelId | null, level: EffortLevel): PinnedConfig {
  const mark = config.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  const lines = analizaToml(normalizaEsfuerzoToml(config.slice(mark.length), level));
  const header = lines.findIndex(({ seccion }) => seccion);
  const root = header < 0 ? lines : lines.slice(0, header);
  const others = root.filter(({ clave }) => clave !== 'model' && clave !== 'model_reasoning_effort');
  const kept = others.concat(lines.slice(root.length)).map(({ linea }) => linea);

  const ownLine = root.find(({ clave }) => clave === 'model')?.linea;
  const modelLine = model && !UNFIT_FOR_STRING.test(model) ? `model = "${model}"` : ownLine;
  const effortLine = `model_reasoning_effort = "${levelForFile(config, level)}"`;
  const text = mark + [...(modelLine ? [modelLine] : []), effortLine, ...kept].join('\n');
  // When the last line has moved up, the one before it may be left with half a Windows line end.
  return { text: text.endsWith('\r') ? `${text}\n` : text, modelLine, effortLine };
}
