import { APP_NAME } from '../../base/product.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { adoptChosen, type RootPorts } from '../../workspaces/main/index.ts';

export interface ChangeRootPorts {
  root: RootPorts;
}

export async function changeDataRoot(context: MainContext, ports: ChangeRootPorts): Promise<void> {
  const { dialogs, lifecycle } = context.shell;
  const folder = await dialogs.pickFolder({
    title: `Elige la carpeta de ${APP_NAME} (todo vive aquí)`,
    buttonLabel: 'Usar esta carpeta',
  });
  if (!folder) return;
  if (!adoptChosen(context, ports.root, folder)) {
    await dialogs.error(APP_NAME, `No se pudo cambiar a la carpeta ${folder}. ${APP_NAME} sigue usando la anterior.`);
    return;
  }
  // The orderly quit ends every run and lets the last writes reach the old root.
  lifecycle.relaunch();
  lifecycle.quit();
}
