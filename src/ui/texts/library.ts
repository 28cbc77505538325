/**
 * Supplies the wording for the global rules and for the skills catalogue. strings.ts spreads this
 * table last, so a key that also exists in the frame, chat or board table takes its text from
 * here. The short product word in nonNegSub and nnEmpty is followed by a space, so
 * canonicalProductText replaces it; next to a slash or an underscore it would stay as written. No
 * row has a placeholder. As in the other tables, each row needs both languages, and a new row
 * changes the total that the test of the merged table expects.
 */
export const LIBRARY_TEXTS = {
  // Non-negotiable rules
  nonNeg: { es: 'Innegociables', en: 'Non-negotiables' },
  nonNegSub: {
    es: '— reglas globales aplicadas a cada agente, en todas partes. Clic en una tarjeta para ver/editar · interruptor para activar · clic derecho para eliminar · pide a ZUV que las cree.',
    en: '— global rules applied to every agent, everywhere. Click a card to view/edit · toggle to enable · right-click to delete · ask ZUV to create.',
  },
  nnEmpty: {
    es: 'Aún no hay innegociables — pide a ZUV que cree uno (p. ej. «crea un innegociable: responde siempre en inglés»).',
    en: 'No non-negotiables yet — ask ZUV to create one (e.g. "create a non-negotiable: always answer in English").',
  },
  nnCardHint: {
    es: 'Clic para ver/editar · clic derecho para eliminar',
    en: 'Click to view/edit · right-click to delete',
  },
  nnDelete: { es: 'Eliminar regla', en: 'Delete rule' },
  nnmHead: { es: 'Innegociable', en: 'Non-negotiable' },
  nnmTitlePh: { es: 'Título (para ti)', en: 'Title (for you)' },
  nnmDescPh: { es: 'Descripción corta (para ti)', en: 'Short description (for you)' },
  nnmTextPh: { es: 'La regla completa que todo agente obedece', en: 'The full rule every agent obeys' },
  nnmNote: {
    es: 'El título y la descripción son para ti; el texto es lo que todo agente obedece.',
    en: 'Title & description are for you; the text is what every agent obeys.',
  },
  nnWarn: { es: 'puede romper una regla', en: 'may break a rule' },

  // Skills
  skCurrent: { es: 'Skills actuales', en: 'Current skills' },
  skNew: { es: 'Nuevas skills', en: 'New skills' },
  skMarket: { es: 'Catálogo de skills', en: 'Skill marketplace' },
  skInstall: { es: 'Instalar', en: 'Install' },
  skInstalled: { es: 'Instalada', en: 'Installed' },
  skSearchMarket: { es: 'Buscar skills…', en: 'Search skills…' },
  skInstalledToast: { es: 'Skill instalada', en: 'Skill installed' },
};
