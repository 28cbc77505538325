import { outside } from '../outside.ts';
import { exportData } from './export.ts';
import { openImport, startImportDialog } from './import-dialog.ts';

export function startTransfer(): void {
  startImportDialog();
  outside.api.onOpenImport((source) => void openImport(source));
  outside.api.onDoExport(() => void exportData());
}
