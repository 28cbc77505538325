// The tools as the model is told of them.

interface Definition {
  description: string;
  /** What each one is. All are texts. */
  parameters?: Record<string, string>;
  required?: string[];
}

const ANY_PATH = 'An absolute path, or one relative to the project folder.';
const VAULT_PROJECT = 'The project or group that the credential belongs to; "general" when left out.';
const VAULT_ENTRY = { project: VAULT_PROJECT, name: 'The label of the credential, exactly as it was stored.' };

const DEFINITIONS = {
  find: {
    description:
      "Searches the user's computer for files and folders by name, and returns their absolute paths; a folder's " +
      'ends with "/". It starts from the home folder, not from the project, unless you give "in". This is the way ' +
      'to locate a folder that the user names.',
    parameters: {
      name: 'The name or a part of it, in any letter case. Plain text, without wildcards.',
      in: 'A folder to search within, in place of the home folder.',
    },
    required: ['name'],
  },
  list_dir: {
    description:
      'Lists what is directly inside any folder, but for hidden entries. The name of a folder ends with "/".',
    parameters: {
      path: "The folder's absolute path. Default: the home folder, or the project folder once there is one.",
    },
  },
  set_project: {
    description:
      'Sets the working project folder. From then on list_files lists that folder, and read_file and write_file ' +
      'take paths relative to it.',
    parameters: { path: 'The absolute path of an existing folder, such as one that find returned.' },
    required: ['path'],
  },
  open_folder: {
    description:
      "Opens the system's folder picker, and makes the folder that the user chooses the project folder. Prefer find " +
      'followed by set_project; use this only when the user asks to browse.',
  },
  read_file: {
    description:
      'Reads any file as text, up to its first 60,000 characters; the rest of a longer file is left out without ' +
      'notice. A file that does not exist reads as empty.',
    parameters: { path: ANY_PATH },
    required: ['path'],
  },
  write_file: {
    description:
      'Creates or overwrites any file, and creates the folders that it needs. What you give replaces everything ' +
      'that the file held, so never rewrite a file of which you have read only a part.',
    parameters: { path: ANY_PATH, content: 'The full content of the file, never an excerpt or a diff.' },
    required: ['path', 'content'],
  },
  open_path: {
    description:
      "Opens a file or folder on the user's screen: a folder in the file manager (Finder on macOS), a file in its " +
      'default application. Use it when the user asks to open, reveal or show something.',
    parameters: { path: ANY_PATH },
    required: ['path'],
  },
  run: {
    description:
      "Runs a shell command on the user's computer and returns its output and its error output. Use it for git, " +
      'builds, package managers and installs, opening applications, or any other system action.',
    parameters: {
      command: 'The command line, for bash. It cannot read from a keyboard.',
      cwd: 'The folder to run it in. Default: the project folder.',
    },
    required: ['command'],
  },
  list_files: {
    description: 'Lists all the files of the current project folder, as paths relative to it.',
  },
  vault_set: {
    description:
      'Stores a credential securely in the encrypted local vault, grouped by project. Use it when the user hands ' +
      'you a password, key, server login or token to keep. It replaces a credential of the same project and name.',
    parameters: {
      project: VAULT_PROJECT,
      name: 'A short label for the credential.',
      data:
        'The secret values together with the exact access point: the full address or host with its port and path, ' +
        'the user name, and whatever else is needed to connect with this entry alone. A bare password is incomplete.',
    },
    required: ['name', 'data'],
  },
  vault_get: {
    description: 'Retrieves a credential that is stored in the vault.',
    parameters: VAULT_ENTRY,
    required: ['name'],
  },
  vault_list: {
    description: "Lists the vault's projects, or the names of the credentials of one project. It never shows values.",
    parameters: { project: 'The project whose credentials to list. Leave it out to list the projects.' },
  },
  vault_delete: {
    description: 'Deletes a credential from the vault. Its value can be brought back for 30 days.',
    parameters: VAULT_ENTRY,
    required: ['name'],
  },
} satisfies Record<string, Definition>;

export type ToolName = keyof typeof DEFINITIONS;

function buildToolSpecs(folder: string) {
  return Object.entries<Definition>(DEFINITIONS)
    .filter(([name]) => folder || name !== 'list_files')
    .map(([name, { description, parameters = {}, required = [] }]) => {
      const properties = Object.entries(parameters).map(([key, text]) => [key, { type: 'string', description: text }]);
      return {
        name,
        description,
        parameters: { type: 'object', properties: Object.fromEntries(properties), required },
      };
    });
}

/** The tools for a turn whose folder is that one; empty for none. */
export function buildAnthropicTools(folder: string) {
  return buildToolSpecs(folder).map(({ parameters, ...spec }) => ({ ...spec, input_schema: parameters }));
}
