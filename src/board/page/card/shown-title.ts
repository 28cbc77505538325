import { t } from '../../../ui/page/index.ts';

/** More than a column has room for. Of a title with megabytes, the browser would lay out each letter. */
const TITLE_MAX = 2000;

export const shownTitle = (title: string | undefined): string => (title || t('kbUntitled')).slice(0, TITLE_MAX);
