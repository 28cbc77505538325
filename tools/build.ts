import { createHash } from 'node:crypto';
import { copyFileSync, cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { OLDEST_CHROMIUM } from '../src/shell/index.ts';
import { joinPage, joinStyles } from './markup.ts';

const MAIN_SCRIPTS = {
  main: 'src/app/main/entry.ts',
  features: 'src/app/main.ts',
  'board-store': 'src/board/main/thread/worker.ts',
  'relay-files': 'src/relay/main/files/thread/worker.ts',
};

const PAGE_SCRIPTS = {
  shell: 'src/shell/page/isolated.ts',
  bridge: 'src/bridge/page/script.ts',
  head: 'src/app/page/head.ts',
  page: 'src/app/page/entry.ts',
  relay: 'src/relay/page/script.ts',
};

const FONTS = [
  'abeezee/files/abeezee-latin-400-normal.woff2',
  'abeezee/files/abeezee-latin-ext-400-normal.woff2',
  'ubuntu-mono/files/ubuntu-mono-latin-400-normal.woff2',
  'ubuntu-mono/files/ubuntu-mono-latin-700-normal.woff2',
  'ubuntu-mono/files/ubuntu-mono-latin-ext-400-normal.woff2',
  'ubuntu-mono/files/ubuntu-mono-latin-ext-700-normal.woff2',
];

/** The window waits until the scripts are read, so they have no blanks. Names stay, for the error log. */
const QUICK_TO_READ: BuildOptions = { minifyWhitespace: true, lineLimit: 200 };

/**
 * Escapes the signs that esbuild leaves as they are: those in patterns and in templates with a tag. So `String.raw` may
 * hold such signs only for a pattern.
 */
const inAscii = (script: string) =>
  script.replace(/[^\0-\x7f]/g, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);

export async function bundleForNode(entryPoints: Record<string, string>, outdir: string): Promise<void> {
  await bundle({
    entryPoints,
    outdir,
    platform: 'node',
    target: 'node20',
    outExtension: { '.js': '.cjs' },
    ...QUICK_TO_READ,
  });
}

/** A program that exists only as a text. `alias` puts files in the place of packages. */
export async function bundleTextForNode(contents: string, outfile: string, alias: Record<string, string>) {
  await bundle({ stdin: { contents, resolveDir: '.' }, outfile, alias, platform: 'node', target: 'node20' });
}

export async function bundleForPage(entryPoints: Record<string, string>, outdir: string): Promise<void> {
  const target = `chrome${OLDEST_CHROMIUM}`;
  await bundle({ entryPoints, outdir, format: 'iife', target, loader: { '.css': 'text' }, ...QUICK_TO_READ });
}

/** Bundles into ASCII: one sign beyond Latin makes a whole script take twice the memory while the application runs. */
async function bundle(options: BuildOptions): Promise<void> {
  const { outputFiles } = await build({ bundle: true, logLevel: 'warning', ...options, write: false });
  for (const { path, text } of outputFiles) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, inAscii(text));
  }
}

/** What browsers get from an application that runs on a server. Fonts go by their content, so they are kept for good. */
async function buildForBrowsers(folder: string): Promise<void> {
  mkdirSync(join(folder, 'fonts'), { recursive: true });
  const entryPoints = { client: 'src/web/client/index.ts' };
  await Promise.all([
    bundle({ entryPoints, outdir: folder, format: 'iife', target: 'es2022', minify: true }),
    bundleForPage({ mirror: 'src/web/page/mirror/entry.ts' }, folder),
  ]);
  let styles = joinStyles();
  for (const font of FONTS) {
    const file = `node_modules/@fontsource/${font}`;
    const name = `${createHash('sha256').update(readFileSync(file)).digest('hex').slice(0, 20)}.woff2`;
    copyFileSync(file, join(folder, 'fonts', name));
    styles = styles.replaceAll(`fonts/${basename(font)}`, `/fonts/${name}`);
  }
  writeFileSync(join(folder, 'app.css'), styles);
  copyFileSync('src/web/client/web.css', join(folder, 'web.css'));
}

/** Writes the whole application into `folder`; `main.cjs` starts it. */
export async function buildApplication(folder: string): Promise<void> {
  mkdirSync(join(folder, 'fonts'), { recursive: true });
  await Promise.all([
    bundleForNode(MAIN_SCRIPTS, folder),
    bundleForPage(PAGE_SCRIPTS, folder),
    buildForBrowsers(join(folder, 'web')),
  ]);
  writeFileSync(join(folder, 'index.html'), joinPage());
  copyFileSync('src/relay/page/relay.html', join(folder, 'relay.html'));
  cpSync('src/app/assets', folder, { recursive: true });
  cpSync('skills', join(folder, 'skills'), { recursive: true });
  for (const font of FONTS) copyFileSync(`node_modules/@fontsource/${font}`, join(folder, 'fonts', basename(font)));
}
