/*
 * Pins how a reported shell command is reduced to the word behind `-c`, and which reports come
 * back untouched.
 */
import { expect, it } from 'vitest';
import { askedCommand } from './asked-command.ts';

it.each([
  ['/bin/bash -lc ls', 'ls'],
  ["/bin/zsh -lc 'npm test'", 'npm test'],
  ['bash -c \'echo one\necho "two!"\'', 'echo one\necho "two!"'],
  [String.raw`/bin/bash -lc "echo \"it's\" 'a "'$HOME'"' \\\\ back"`, String.raw`echo "it's" 'a $HOME' \\ back`],
  [`/bin/bash -lc "bash -c 'echo inner'"`, "bash -c 'echo inner'"],
  [String.raw`/bin/bash -lc it\'s`, "it's"],
])('%j asked for %j', (reported, asked) => expect(askedCommand(reported)).toBe(asked));

// Text behind the word, an open quote, an empty word, another program or no `-c`: each gives the
// report back.
it.each([
  'npm test',
  "bash -lc 'ls' second",
  "/bin/bash -lc 'never closed",
  "/bin/bash -lc ''",
  "python -c 'print(1)'",
  'bash script.sh',
])('%j stands as it is', (reported) => expect(askedCommand(reported)).toBe(reported));
