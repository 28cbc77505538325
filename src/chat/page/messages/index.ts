export { fmtWorked } from '../../meta-text.ts';
export { buildAttachRow, openAttachment, thumbnailOf } from './attachments.ts';
export { addMsg } from './bubble.ts';
export { appendMetaLine, appendSkillsMeta, appendWorkedTokenMeta, workedMeta } from './meta-lines.ts';
export { antesDeLaCola } from './placement.ts';
export { closePreview, showPreview, startPreview } from './preview.ts';
