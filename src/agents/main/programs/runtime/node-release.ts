// The one Node.js release that the private runtime is made of.
import type { Services } from '../../../../base/main/services.ts';

/**
 * SHA-256 of the unpacked program `node` of the official archives. Where none is given, as for Linux on ARM, no private
 * runtime is ever trusted.
 */
export const nodeRelease = {
  NODE_BOOT_VER: 'v22.14.0',
  NODE_BOOT_LINUX_SHA256: {
    x64: '1abce2374a485bddae3c27b17a3e3143e2780232026e627c4fe74ddde3f380a1',
  } as Record<string, string>,
  NODE_BOOT_BINARY_SHA256: {
    arm64: 'e2d4915d03eda6a2f00a09920e7eeb7a04ad123f9aaad61b1481179fe1bf50e0',
    x64: '96df1150d8a9e72a34e7337f5032169aa7ff500c934d67bd2abcc40683fe006c',
  } as Record<string, string>,
};

type Platform = Pick<Services, 'platform'>;

export const architecture = (): string => (process.arch === 'arm64' ? 'arm64' : 'x64');

export function archiveName({ platform }: Platform): string {
  return `node-${nodeRelease.NODE_BOOT_VER}-${platform === 'linux' ? 'linux' : 'darwin'}-${architecture()}`;
}

export function pinnedDigest({ platform }: Platform): string | undefined {
  const { NODE_BOOT_LINUX_SHA256, NODE_BOOT_BINARY_SHA256 } = nodeRelease;
  return (platform === 'linux' ? NODE_BOOT_LINUX_SHA256 : NODE_BOOT_BINARY_SHA256)[architecture()];
}
