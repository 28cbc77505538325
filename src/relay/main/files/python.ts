// Node cannot rename without replacing, exchange two names, or give a name to a file that has none. A short program does
// it, one step in each process. It knows folders only by the descriptors that it was started with.

export const PYTHON = '/usr/bin/python3';

/**
 * Prints nothing when the step was done, else the name of the system's error.
 *
 * - `r A B flags` renames A in folder 3 to B in folder 4.
 * - `l name` gives the unnamed file 3 a name in folder 4, and never replaces one.
 * - `m name` makes a folder in folder 3.
 * - `lx private name` gives the unnamed file 3 a private name in folder 4 and exchanges it with a name in folder 5. The
 *   error begins with `L:` when no private name was given, with `X:` when nothing was exchanged.
 */
const AYUDANTE_PY = `
import ctypes, errno, os, sys
libc = ctypes.CDLL(None, use_errno=True)
HERE, FOLLOW, EXCHANGE = -100, 0x400, 2

def done(result, prefix=''):
    if result != 0:
        print(prefix + errno.errorcode.get(ctypes.get_errno(), 'EIO'))
    return result == 0

def link(name, prefix=''):
    return done(libc.linkat(HERE, b'/proc/self/fd/3', 4, name, FOLLOW), prefix)

operation, *rest = map(os.fsencode, sys.argv[1:])
if operation == b'r':
    done(libc.renameat2(3, rest[0], 4, rest[1], int(rest[2])))
elif operation == b'l':
    link(rest[0])
elif operation == b'm':
    os.umask(0o022)
    done(libc.mkdirat(3, rest[0], 0o755))
elif operation == b'lx':
    if link(rest[0], 'L:'):
        done(libc.renameat2(4, rest[0], 5, rest[1], EXCHANGE), 'X:')
else:
    sys.exit(2)
`;

/**
 * The arguments that run a step, isolated from the user's own modules. Whoever starts it gives it an empty environment,
 * too.
 */
export const ayudanteArgs = (step: readonly string[]): string[] => ['-I', '-S', '-c', AYUDANTE_PY, ...step];

/** The error that the program printed; undefined when the step was done. */
export const printedCode = (printed: string): string | undefined => printed.trim().replace(/^[LX]:/, '') || undefined;
