// The `config.toml` of the application's Codex home. The CLI and the user write there too: in doubt it is left alone.
import { dirname, join } from 'node:path';
import { attempt, messageOf } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { flush } from '../../../base/main/flush.ts';
import { isMissing, readFileBounded, readFileBufStrict } from '../../../base/main/read.ts';
import { PRIVATE, PRIVATE_FOLDER } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { type EffortLevel, namesMiniModel } from '../../effort-levels.ts';
import type { ModelId } from '../../records.ts';
import { tomlSencillo } from '../../toml/lines.ts';
import { type PinnedConfig, pinModelAndEffort } from '../../toml/rewrite.ts';
import { codexHome } from '../cli-homes.ts';

const FILE_CAP = 8 * MiB;

const NOT_SIMPLE =
  'el config.toml usa construcciones que no toco sin riesgo (cadenas de varias líneas, arrays partidos o escapes): ' +
  'se deja intacto, así que una skill que lance un `codex` desnudo podría heredar de él otro esfuerzo Y otro modelo. ' +
  'Las ejecuciones de la propia app no dependen de este fichero.';

const log = (text: string) => console.error(`[esfuerzo] ${text}`);

export function createConfigFile({ services: { fs }, profile }: MainContext) {
  const file = join(codexHome(profile), 'config.toml');
  let _mac3TomlMini = false;

  /** The file's text. Empty for a missing file, undefined when writing the text back would not give the same file. */
  function faithfulText(): string | undefined {
    const read = readFileBounded(fs, file, FILE_CAP);
    if (!read.ok) {
      if (read.reason === 'enoent') return '';
      log(`no se pudo LEER config.toml (${read.reason}): no se toca, una skill podría heredar el esfuerzo viejo`);
      return undefined;
    }
    const bytes = readFileBufStrict(fs, file, FILE_CAP) ?? Buffer.alloc(0);
    if (bytes.equals(Buffer.from(read.text))) return read.text;
    log(
      `lo leído del config.toml no reproduce el fichero byte a byte (${bytes.length} bytes): no se toca, reescribirlo lo cambiaría`,
    );
    return undefined;
  }

  function replace(text: string): void {
    const draft = `${file}.nuevo-${process.pid}-${randomHex(6)}`;
    fs.mkdirSync(dirname(file), { recursive: true, mode: PRIVATE_FOLDER });
    try {
      fs.writeFileSync(draft, text, { flag: 'wx', mode: PRIVATE });
      flush(fs, draft);
      fs.renameSync(draft, file);
    } catch (failure) {
      attempt(() => fs.unlinkSync(draft));
      throw failure;
    }
  }

  function check({ modelLine, effortLine }: PinnedConfig): void {
    const read = readFileBounded(fs, file, FILE_CAP);
    const lines = (read.ok ? read.text : '').split('\n').map((line) => line.trim());
    const header = lines.findIndex((line) => line.startsWith('['));
    const head = header < 0 ? lines : lines.slice(0, header);
    if (!head.includes(effortLine)) {
      log('el config.toml no quedó con el esfuerzo fijo: una skill que lance `codex` podría heredar otro');
    } else if (modelLine && !head.includes(modelLine.trim())) {
      log('el config.toml perdió la línea del modelo al reescribirse');
    }
  }

  function rewrite(model: ModelId | null, level: EffortLevel): void {
    const text = faithfulText();
    if (text === undefined) return;
    _mac3TomlMini = namesMiniModel(text);
    if (!tomlSencillo(text)) {
      log(NOT_SIMPLE);
      return;
    }
    const pinned = pinModelAndEffort(text, model, level);
    if (pinned.text === text) return;
    replace(pinned.text);
    check(pinned);
  }

  return {
    /** Whether the text last read names a mini model. */
    namesMini: () => _mac3TomlMini,

    /** Whether the file is missing, or a regular one within the cap. */
    isOrdinary(): boolean {
      try {
        const status = fs.statSync(file);
        if (status.isFile() && status.size <= FILE_CAP) return true;
        log('config.toml de Codex no es un fichero normal: no se toca');
        return false;
      } catch (failure) {
        return isMissing(failure);
      }
    },

    pin(model: ModelId | null, level: EffortLevel): void {
      try {
        rewrite(model, level);
      } catch (failure) {
        log(`no se pudo escribir config.toml, una skill podría heredar el valor viejo: ${messageOf(failure)}`);
      }
    },
  };
}
