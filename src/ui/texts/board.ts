/**
 * Holds the Spanish and English wording for boards, columns, cards and card answers. strings.ts
 * merges this table after the frame and chat tables and before the library one, so a key repeated
 * in the library table would win without a type error. There column takes one language from each
 * row and puts the product name in, and t falls back from an empty Spanish text to the English
 * one. The mark `{board}` has the form fillPlaceholder replaces and must stay the same in both
 * languages. The outer spaces in kbCtxMoveTo and kbCopySuffix are part of the text, as nothing
 * trims them.
 */
export const BOARD_TEXTS = {
  // Board header and columns
  kbNewCard: { es: '+ Nueva tarjeta', en: '+ New card' },
  kbRunPending: { es: '▶ Hacer las seleccionadas', en: '▶ Do the selected ones' },
  kbBoardPh: { es: 'Tablero', en: 'Board' },
  kbBoardTitle: { es: 'Nombre del tablero — edítalo aquí', en: 'Board name — edit it here' },
  kbSwitchBoard: { es: 'Cambiar de tablero', en: 'Switch board' },
  kbClose: { es: 'Cerrar', en: 'Close' },
  kbColTodo: { es: 'Por hacer', en: 'To do' },
  kbColWaiting: { es: 'Planificado', en: 'Planned' },
  kbColProgress: { es: 'En proceso', en: 'In progress' },
  kbColReview: { es: 'Para revisar', en: 'To review' },
  kbColDone: { es: 'Completado', en: 'Completed' },

  // Card priorities and card editor
  kbPrioNone: { es: 'Ninguna', en: 'None' },
  kbPrioLow: { es: 'Baja', en: 'Low' },
  kbPrioMed: { es: 'Media', en: 'Medium' },
  kbPrioHigh: { es: 'Alta', en: 'High' },
  kbPrioUrgent: { es: 'Urgente', en: 'Urgent' },
  kbAddMini: { es: '+ Añadir tarjeta', en: '+ Add card' },
  kbCard: { es: 'Tarjeta', en: 'Card' },
  kbCardTitlePh: { es: 'Título de la tarjeta', en: 'Card title' },
  kbWsOpt: { es: '— Espacio de trabajo —', en: '— Project —' },
  kbAgentOpt: { es: '— Agente / chat —', en: '— Agent / chat —' },
  kbPriority: { es: 'Prioridad:', en: 'Priority:' },
  kbContentPh: {
    es: 'Escribe el prompt para ZUV… (pega imágenes aquí para dar contexto)',
    en: 'Write the prompt for ZUV… (paste images here for context)',
  },
  kbPasteHint: { es: 'Pega imágenes (⌘V) dentro del contenido', en: 'Paste images (⌘V) inside the content' },
  kbDelete: { es: 'Eliminar', en: 'Delete' },
  kbSave: { es: 'Guardar', en: 'Save' },

  // Card answers
  kbRespToggle: { es: 'Púlsala para marcarla como revisada o pendiente', en: 'Click to mark it reviewed or pending' },
  kbRespPendiente: {
    es: 'Hecha, sin revisar — púlsala para marcarla como revisada',
    en: 'Done, not reviewed — click to mark as reviewed',
  },
  kbRespRevisada: { es: 'Revisada — púlsala para marcarla como pendiente', en: 'Reviewed — click to mark as pending' },
  kbRespAparcada: {
    es: 'Entrega sin confirmar — la tarea se quedó abierta',
    en: 'Delivery not confirmed — the task stayed open',
  },
  kbRespSinLinea: {
    es: 'Esta respuesta se guardó antes de este cambio, así que no tiene línea en el chat',
    en: 'This answer was saved before this change, so it has no line in the chat',
  },
  kbRespLineaNoNacio: {
    es: 'Esta respuesta todavía no tiene línea en el chat con la que sincronizarse',
    en: 'This answer has no line in the chat to sync with yet',
  },
  kbRespShow: { es: 'Desplegar respuesta', en: 'Show answer' },
  kbRespHide: { es: 'Plegar respuesta', en: 'Hide answer' },
  kbRespCut: { es: '[respuesta recortada]', en: '[answer truncated]' },
  kbUntitled: { es: '(sin título)', en: '(untitled)' },

  // Cards in messages
  kbOpenCard: { es: 'Abrir la tarjeta', en: 'Open the card' },
  kbBoardTask: { es: 'Tarea del tablero', en: 'Board task' },
  kbCardDeleted: { es: 'Tarjeta borrada', en: 'Deleted card' },

  // Boards and card runs
  kbNotInAll: {
    es: 'Eso se hace en el tablero de la tarjeta, no en General',
    en: "Do that on the card's own board, not in General",
  },
  kbNewCardOn: { es: 'Nueva tarjeta en «{board}»', en: 'New card in «{board}»' },
  kbColNotOnBoard: {
    es: 'Alguna tarjeta no tiene esa columna en su tablero',
    en: 'Some card has no such column on its board',
  },
  kbNewBoard: { es: '+ Nuevo tablero', en: '+ New board' },
  kbDeleteBoard: { es: 'Eliminar tablero', en: 'Delete board' },
  kbDefaultBoard: { es: 'Tablero', en: 'Board' },
  kbNoCards: { es: 'No hay tarjetas que lanzar.', en: 'No cards to run.' },
  kbNoSel: {
    es: 'Selecciona las tarjetas que quieres lanzar (o pulsa ▶ en una).',
    en: 'Select the cards you want to start (or press ▶ on one).',
  },
  kbMinBoard: { es: 'Debe haber al menos un tablero', en: 'There must be at least one board' },
  kbChat: { es: 'Chat', en: 'Chat' },

  // Card and column menus
  kbCtxNewCard: { es: 'Nueva tarjeta', en: 'New card' },
  kbCtxDelCard: { es: 'Eliminar tarjeta', en: 'Delete card' },
  kbCtxMoveTo: { es: 'Mover a: ', en: 'Move to: ' },
  kbCtxDupCard: { es: 'Duplicar tarjeta', en: 'Duplicate card' },
  kbCtxDoTask: { es: 'Hacer tarea', en: 'Do this task' },
  kbCtxDoTasks: { es: 'Hacer tareas', en: 'Do these tasks' },
  kbCtxCopyRef: { es: 'Copiar referencia', en: 'Copy reference' },
  kbCtxCopyRefs: { es: 'Copiar referencias', en: 'Copy references' },
  kbRefCopied: { es: 'Referencia copiada', en: 'Reference copied' },
  kbRefsCopied: { es: 'Referencias copiadas', en: 'References copied' },
  kbRefCopyFail: { es: 'No se pudo copiar la referencia', en: 'Could not copy the reference' },
  kbAlreadyWorking: { es: 'Su agente ya está con ello', en: 'Its agent is already on it' },
  kbStopAfterTurn: {
    es: 'Parada: su agente terminará el turno en curso',
    en: 'Stopped: its agent will finish the current turn',
  },
  kbGoneAfterTurn: {
    es: 'Tarjeta borrada: su agente terminará el turno en curso',
    en: 'Card deleted: its agent will finish the current turn',
  },
  kbStopCutOthers: {
    es: 'Se cortó el turno: llevaba también otras tarjetas tuyas',
    en: 'Turn cut: it was also carrying other cards of yours',
  },
  kbSteerSinContestar: {
    es: 'Tu aviso quedó sin contestar: paraste esa tarjeta. Pulsa ▶ para seguir',
    en: 'Your note was left unanswered: you stopped that card. Press ▶ to continue',
  },
  kbStopTask: { es: 'Detener esta tarea', en: 'Stop this task' },
  kbStopTasks: { es: 'Detener estas tareas', en: 'Stop these tasks' },
  kbColRename: { es: 'Renombrar columna', en: 'Rename column' },
  kbColDup: { es: 'Duplicar columna', en: 'Duplicate column' },
  kbColNew: { es: 'Nueva columna', en: 'New column' },
  kbColDoAll: { es: 'Hacer todas estas tareas', en: 'Do all these tasks' },
  kbColDelete: { es: 'Eliminar columna', en: 'Delete column' },
  kbNewColTitle: { es: 'Nueva columna', en: 'New column' },
  kbCopySuffix: { es: ' copia', en: ' copy' },
  kbMinCol: { es: 'Debe haber al menos una columna', en: 'There must be at least one column' },
  kbColFija: {
    es: 'Estas cuatro columnas son parte del funcionamiento del tablero, así que no se pueden eliminar.',
    en: 'These four columns are part of how the board works, so they cannot be deleted.',
  },
};
