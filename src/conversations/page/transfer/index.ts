export { openImport } from './import-dialog.ts';
export { startTransfer } from './start.ts';
