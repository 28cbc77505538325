import { APP_NAME } from './product.ts';

/** The `User-Agent` of the application's own requests. It is the same text on every platform. */
export const ZUV_UA = (version: string): string => `${APP_NAME}/${version} (macOS)`;
