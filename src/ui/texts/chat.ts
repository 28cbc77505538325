/**
 * Supplies the wording around a conversation, from the composer and the history to command
 * approval, import and attachments. strings.ts merges it over the frame table and under the board
 * and library tables, so its unprefixed keys must not recur in those. No row holds a placeholder
 * or the short product word, so column passes the texts on unchanged. The three texts on closing a
 * chat make different promises: running work stops, a wait for a usage limit goes on after
 * reopening, and queued messages are kept. If that behaviour changes, these words must change in
 * both languages.
 */
export const CHAT_TEXTS = {
  // Composer and status
  ask: { es: 'Escribe lo que quieras…', en: 'Ask anything…' },
  thinking: { es: 'Pensando…', en: 'Thinking…' },
  recording: { es: 'Grabando…', en: 'Recording…' },
  transcribing: { es: 'Transcribiendo…', en: 'Transcribing…' },

  // History list and chat context menu
  history: { es: 'Historial de chats', en: 'Chat history' },
  noChats: { es: 'Aún no hay chats', en: 'No chats yet' },
  newChat: { es: 'Nuevo chat', en: 'New chat' },
  deleteChat: { es: 'Eliminar chat', en: 'Delete chat' },
  searchChats: { es: 'Buscar chats…', en: 'Search chats…' },
  noResults: { es: 'Sin resultados', en: 'No matches' },
  rename: { es: 'Renombrar', en: 'Rename' },
  duplicateChat: { es: 'Duplicar chat', en: 'Duplicate chat' },
  mergeChats: { es: 'Fusionar chats', en: 'Merge chats' },
  resetLayout: { es: 'Restablecer tamaños', en: 'Reset sizes' },
  deleteAllChats: { es: 'Eliminar todos los chats', en: 'Delete all chats' },

  // What closing a chat ends
  closeStops: {
    es: 'Su agente está a mitad de una tarea y se detendrá. Para que siga, abre el chat desde el historial y escribe «continúa».',
    en: 'Its agent is in the middle of a task and will stop. To go on, open the chat from the history and write “continue”.',
  },
  closeWaits: {
    es: 'Su agente espera a que termine un límite de uso. Con el chat cerrado no seguirá: lo hará cuando lo abras otra vez.',
    en: 'Its agent is waiting for a usage limit to end. It won’t go on while the chat is closed, but once you open it again.',
  },
  closeKeepsQueue: {
    es: 'Los mensajes que esperan su turno se quedan guardados en el chat.',
    en: 'The messages waiting for their turn stay in the chat.',
  },

  // Run-command approval
  runAsk: {
    es: '¿Permitir que este comando se ejecute en tu ordenador?',
    en: 'Allow this command to run on your computer?',
  },
  allowOnce: { es: 'Permitir una vez', en: 'Allow once' },
  allowSession: { es: 'Permitir esta sesión', en: 'Allow this session' },
  deny: { es: 'Denegar', en: 'Deny' },

  // Import of chats
  importTitle: { es: 'Importar chats', en: 'Import chats' },
  importNone: {
    es: 'No se encontraron chats de VS Code / Claude Code en este Mac.',
    en: 'No VS Code / Claude Code chats found on this Mac.',
  },
  selectAll: { es: 'Seleccionar todo', en: 'Select all' },
  importPrefixPh: { es: 'Prefijo (opcional), p. ej. APP:', en: 'Prefix (optional), e.g. APP:' },
  importBtn: { es: 'Importar', en: 'Import' },
  cancel: { es: 'Cancelar', en: 'Cancel' },
  importedToast: { es: 'chats importados', en: 'chats imported' },

  // Attachments
  attachFail: { es: 'No se pudo guardar el adjunto', en: 'Couldn’t save attachment' },
  attachNoSpace: {
    es: 'No hay espacio suficiente para guardar este archivo',
    en: 'Not enough disk space to save this file',
  },

  // Message notes
  criticWarn: { es: 'posible suposición / dato sin verificar', en: 'possible assumption / unverified claim' },
  compactTitle: { es: 'Chat compactado automáticamente', en: 'Chat auto-compacted' },
  compactNote: {
    es: 'Los mensajes antiguos se resumieron para ahorrar tokens. Consejo: pídele a este agente que haga una revisión extensa de todo el historial y el contexto antes de continuar.',
    en: 'Older messages were summarized to save tokens. Tip: ask this agent to do an extensive review of the full history and context before continuing.',
  },
};
