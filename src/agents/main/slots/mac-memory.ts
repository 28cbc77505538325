// What the macOS kernel says of its memory. Each probe rejects when it cannot start or does not answer in time.
import { outputOf } from '../../../base/main/output.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { CRITICAL, NORMAL, type PressureLevel, shareOf, WARNING } from './levels.ts';

async function sysctl({ clock, env, spawn }: Services, name: string): Promise<string> {
  const child = spawn('/usr/sbin/sysctl', ['-n', name], { env, stdio: ['ignore', 'pipe', 'ignore'] });
  const { stdout, timedOut } = await outputOf(clock, child, { timeoutMs: waits.memoryProbe });
  if (timedOut) throw new Error(`No answer for ${name}`);
  return stdout.text;
}

export async function probeLevel(services: Services): Promise<PressureLevel> {
  const level = Number.parseInt(await sysctl(services, 'kern.memorystatus_vm_pressure_level'), 10);
  // Output without a number parses to NaN, which matches neither constant and so reads as normal,
  // as does an unlisted level such as 3.
  return level === WARNING || level === CRITICAL ? level : NORMAL;
}

export async function probeSwap(services: Services): Promise<number> {
  const [, total, used] = /total = ([\d.]+)M.*?used = ([\d.]+)M/s.exec(await sysctl(services, 'vm.swapusage')) ?? [];
  // Without a match, used becomes 0 and total NaN, for which shareOf answers 0. A total of
  // 1000.00M with 940.00M used gives 0.94.
  return shareOf(Number(used) || 0, Number(total));
}
