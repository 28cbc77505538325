import { newcomers } from '../../../workspaces/page/index.ts';
import { outside } from '../panels/outside.ts';
import { exportData } from './export.ts';
import { openImport, startImportDialog } from './import-dialog.ts';
import { comingAlong } from './import-run.ts';

export function startTransfer(): void {
  startImportDialog();
  newcomers.add(comingAlong);
  outside.api.onOpenImport((source) => void openImport(source));
  outside.api.onDoExport(() => void exportData());
}
