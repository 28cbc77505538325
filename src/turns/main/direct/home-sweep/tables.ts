// The commands that walk a tree, and how their words are read.

export interface Walker {
  /** The options that take the next word as their value. */
  valor: string[];
  /** The options that bound the depth of the walk. */
  acota?: string[];
  /** It walks only with "--recursive", or with a group of short options that holds one of these letters. */
  necesitaRecursiva?: RegExp;
  /** Its first loose word is a pattern, unless an option gives that. */
  conPatron?: true;
}

const list = (words: string) => words.split(' ');

const WALKERS: Record<string, Walker> = {
  find: {
    valor: [
      ...list('-name -iname -path -ipath -regex -iregex -type -size -perm -user -group -newer -anewer -cnewer'),
      ...list('-mtime -atime -ctime -inum -links -exec -execdir -ok -maxdepth -mindepth'),
    ],
    acota: ['-maxdepth'],
  },
  grep: {
    valor: [
      ...list('-e --regexp -f --file -m --max-count -A -B -C'),
      ...list('--include --exclude --exclude-dir --max-depth -D --devices'),
    ],
    acota: ['--max-depth'],
    necesitaRecursiva: /[rR]/,
    conPatron: true,
  },
  ack: { valor: list('--type --ignore-dir -A -B -C -m --max-count'), necesitaRecursiva: /[rR]/, conPatron: true },
  rg: {
    valor: [
      ...list('-e --regexp -g --glob -t --type -T --type-not -m --max-count -A -B -C'),
      ...list('--max-depth --max-filesize -f --file --iglob'),
    ],
    acota: ['--max-depth'],
    conPatron: true,
  },
  ag: { valor: list('-G --file-search-regex --depth -m --max-count -A -B -C'), acota: ['--depth'], conPatron: true },
  fd: {
    valor: list('-d --max-depth -t --type -e --extension -E --exclude -x --exec -X --exec-batch --min-depth'),
    acota: ['-d', '--max-depth'],
    conPatron: true,
  },
  // Its depth limits what is shown, not what is visited.
  du: { valor: list('-d --max-depth -t --threshold -B --block-size -I') },
  tree: { valor: list('-L -P -I --filelimit -o'), acota: ['-L'] },
  tar: { valor: list('-f --file -C --directory -T --files-from -X --exclude-from') },
  zip: { valor: list('-x -i -t -n') },
  rsync: { valor: list('-e --exclude --include --files-from --exclude-from --bwlimit') },
  ls: { valor: [], necesitaRecursiva: /R/ },
  cp: { valor: [], necesitaRecursiva: /[rR]/ },
  ditto: { valor: [] },
};

export const RASTREADORES: ReadonlyMap<string, Walker> = new Map(Object.entries(WALKERS));

export const PATTERN_OPTIONS: ReadonlySet<string> = new Set(list('-e --regexp -f --file'));

export const ENVOLTORIOS: ReadonlySet<string> = new Set(list('sudo doas time nice nohup command env xargs exec'));

export const INTERPRETES: ReadonlySet<string> = new Set(list('bash sh zsh dash ksh'));
