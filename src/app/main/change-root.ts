import { liveReqs } from '../../agents/main/running-turns.ts';
import { APP_NAME } from '../../base/product.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { adoptChosen, dataRoot, type RootPorts } from '../../workspaces/main/index.ts';

export interface ChangeRootPorts {
  root: RootPorts;
}

/** Tells what the choice will bring. In an empty folder, all that was open looks lost. */
function consequences(): string {
  const atWork = liveReqs().length > 0 ? ' y detiene a los agentes que están trabajando' : '';
  return `${APP_NAME} se reinicia con la carpeta que elijas${atWork}. Tus espacios, chats y tarjetas de ahora se quedan en ${dataRoot.zuvRootPath}: para volver a ellos, elige otra vez esa carpeta.`;
}

export async function changeDataRoot(context: MainContext, ports: ChangeRootPorts): Promise<void> {
  const { dialogs, lifecycle } = context.shell;
  const current = dataRoot.zuvRootPath ?? undefined;
  const folder = await dialogs.pickFolder({
    title: `Elige la carpeta de ${APP_NAME} (todo vive aquí)`,
    message: consequences(),
    buttonLabel: 'Usar esta carpeta',
    // One Enter too many then changes nothing, and ends no agent.
    defaultPath: current,
  });
  if (!folder) return;
  const root = adoptChosen(context, ports.root, folder);
  if (!root) {
    await dialogs.error(APP_NAME, `No se pudo cambiar a la carpeta ${folder}. ${APP_NAME} sigue usando la anterior.`);
    return;
  }
  if (root === current) return;
  // The orderly quit ends every run and lets the last writes reach the old root.
  lifecycle.relaunch();
  lifecycle.quit();
}
