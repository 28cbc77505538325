/**
 * Supplies the wording for sign-in, settings, shortcuts, confirmations, workspaces and subtasks.
 * strings.ts spreads this table first, so a later table that reuses a plain key such as `save` or
 * `user` would replace the text here without a type error. Two rows carry a mark for
 * fillPlaceholder: with pct 12, savedTokens reads “Has ahorrado 12% de tokens por haber usado
 * Telvano”. The percent sign stands outside the mark, so the value must come without one. The
 * short product word is written here and replaced when the columns are built, so the display name
 * is kept in one place.
 */
export const FRAME_TEXTS = {
  // Sign-in screen
  signInClaude: { es: 'Iniciar sesión con Claude', en: 'Sign in with Claude' },
  signInChatgpt: { es: 'Iniciar sesión con ChatGPT', en: 'Sign in with ChatGPT' },
  orAnd: { es: 'o / y', en: 'or / and' },
  usePassword: { es: 'Usar usuario y contraseña', en: 'Use username and password' },
  opening: { es: 'Abriendo Claude…', en: 'Opening Claude…' },
  tagline: { es: 'Muchos agentes. Un solo tú.', en: 'Many agents. One you.' },
  start: { es: 'Empezar', en: 'Start' },
  user: { es: 'Usuario', en: 'Username' },
  pass: { es: 'Contraseña', en: 'Password' },
  signingIn: { es: 'Iniciando sesión…', en: 'Signing in…' },
  badCreds: { es: 'Usuario o contraseña incorrectos.', en: 'Wrong username or password.' },

  // Settings window
  settings: { es: 'Ajustes', en: 'Settings' },
  appearance: { es: 'Apariencia', en: 'Appearance' },
  language: { es: 'Idioma', en: 'Language' },
  font: { es: 'Fuente', en: 'Font' },
  uiFont: { es: 'Fuente de la aplicación', en: 'App font' },
  secChatFont: { es: 'Texto del chat', en: 'Chat text' },
  secAppFont: { es: 'Texto de la aplicación', en: 'App text' },
  saveLook: { es: 'Guardar apariencia', en: 'Save appearance' },
  savePreset: { es: 'Guardar perfil', en: 'Save preset' },
  size: { es: 'Tamaño del texto', en: 'Text size' },
  lineHeight: { es: 'Interlineado', en: 'Line spacing' },
  background: { es: 'Fondo', en: 'Background' },
  surface: { es: 'Superficie', en: 'Surface' },
  textColor: { es: 'Color del texto', en: 'Text colour' },
  accent: { es: 'Color de acento', en: 'Accent colour' },
  profiles: { es: 'Perfiles', en: 'Presets' },
  save: { es: 'Guardar', en: 'Save' },
  delete: { es: 'Eliminar', en: 'Delete' },
  reset: { es: 'Predeterminado', en: 'Default' },
  profileName: { es: 'Nombre del perfil', en: 'Preset name' },

  // Dictation and shortcuts
  dictation: { es: 'Dictado', en: 'Dictation' },
  pttKey: { es: 'Tecla de dictado', en: 'Dictation key' },
  pttHint: { es: 'Mantén pulsada la tecla mientras hablas.', en: 'Hold the key while you speak.' },
  closeChat: { es: 'Cerrar chat', en: 'Close chat' },
  newPanel: { es: 'Nuevo panel', en: 'New panel' },
  shortcuts: { es: 'Atajos', en: 'Shortcuts' },
  scNew: { es: 'Nuevo panel de chat', en: 'New chat panel' },
  scClose: { es: 'Cerrar chat', en: 'Close chat' },
  scDictate: { es: 'Dictado (activar/parar)', en: 'Dictation (start/stop)' },
  scHint: { es: 'Pulsa un atajo y marca las teclas.', en: 'Click a shortcut and press the keys.' },

  // Confirm dialog
  confirmText: {
    es: '¿Seguro que quieres cerrar el chat seleccionado?',
    en: 'Do you really want to close the selected chat?',
  },
  confirmQuit: { es: '¿Seguro que quieres salir de ZUV?', en: 'Are you sure you want to quit ZUV?' },
  yes: { es: 'Sí', en: 'Yes' },
  yes20: { es: 'Sí, y no preguntar en 20 s', en: "Yes, and don't ask for 20s" },
  confirmDelete: {
    es: '¿Eliminar este chat permanentemente? Esto no se puede deshacer.',
    en: 'Permanently delete this chat? This cannot be undone.',
  },
  confirmDuplicate: {
    es: '¿Duplicar este chat? Crea una copia independiente que continúa por separado — útil para bifurcar un espacio de trabajo y trabajar en ambas versiones a la vez.',
    en: 'Duplicate this chat? It creates an independent copy that continues separately — useful to fork a project and work on both versions at once.',
  },
  confirmMerge: {
    es: '¿Combinar los chats seleccionados en un chat NUEVO (sus mensajes unidos como una conversación de contexto compartido)? Los chats originales se mantienen abiertos y sin cambios.',
    en: 'Combine the selected chats into a NEW chat (their messages joined as one shared-context conversation)? The original chats stay open and unchanged.',
  },
  confirmDeleteAll: {
    es: '¿Eliminar TODOS los chats permanentemente? Esto no se puede deshacer.',
    en: 'Delete ALL chats permanently? This cannot be undone.',
  },

  // Workspaces
  deleteWs: { es: 'Eliminar espacio de trabajo', en: 'Delete project' },
  confirmDeleteWs: { es: '¿Eliminar este espacio de trabajo?', en: 'Delete this project?' },
  wsFolderMissingCtx: {
    es: 'Espacio de trabajo “{name}”: su carpeta se movió o se eliminó. Localízala para seguir trabajando aquí.',
    en: 'Project “{name}”: its folder was moved or deleted. Locate it to keep working here.',
  },
  locateFolder: { es: 'Localizar carpeta', en: 'Locate folder' },
  wsFolderBlocked: {
    es: 'Primero localiza la carpeta de este espacio de trabajo.',
    en: 'Locate this project’s folder first.',
  },

  // Model rail
  savedTokens: {
    es: 'Has ahorrado {pct}% de tokens por haber usado ZUV',
    en: "You've saved {pct}% of tokens by using ZUV",
  },

  // Subtasks
  subtasks: { es: 'Subtareas', en: 'Subtasks' },
  subtaskModel: { es: 'Modelo de subtareas', en: 'Subtask model' },
  subtaskAll: { es: 'Seleccionar todo', en: 'Select all' },
  subtaskNone: { es: 'Deseleccionar todo', en: 'Deselect all' },
};
