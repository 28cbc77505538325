// What the page's start-up calls of features that are not built yet. A feature that lands deletes its lines.

import { APP_NAME } from '../../base/product.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import type { Loop } from '../../loops/records.ts';
import { showToast } from '../../ui/page/index.ts';

const nothing = () => {};
const no = () => false;
const none = () => null;
const nothingToWaitFor = async () => {};
const cannot = (what: string) => showToast(`Esta versión de ${APP_NAME} no puede ${what}.`, 3000);
const notStarted = (_context: PageContext) => {};

export const later = {
  start: {
    board: notStarted,
    manager: notStarted,
    loops: notStarted,
    cards: notStarted,
    updates: notStarted,
    webAdapter: notStarted,
  },

  boot: {
    // board
    board: () => ({ purgadas: {}, tombstones: {} }),
    applyDeferredPurges: nothing,
    kbAplicaPurga: nothing,
    kbAvisaPapelera: nothing,
    kbRetiraLapidasIncoherentes: nothing,
    // cards
    religaLineasDelVigilante: nothing,
    // sharing
    shareInboxCheck: nothingToWaitFor,
    shareSyncNow: nothingToWaitFor,
    skillInboxCheck: nothingToWaitFor,
  },

  turns: {
    // cards
    cardClaims: { kbReclamaHechas: nothing, kbCierreSiTarjetas: () => '' },
    cardLines: {
      kbConfirmaLineaDeTarjetas: nothing,
      lineaSinGuardar: () => 0,
      reintentaGuardarLinea: nothing,
      kbLineasPendientes: nothing,
    },
  },

  neighbours: {
    board: {
      isLoaded: no,
      cards: () => [],
      activeCards: () => [],
      kbText: (html) => html,
      kbSeguirCaret: nothing,
      kbSnapOf: none,
      kbAparcadaId: no,
      kbEnHechos: no,
      kbColEnProceso: () => undefined,
      kbATrabajando: no,
      kbAParaRevisar: no,
      kbCompleta: nothing,
      kbAdoptaLoQueSeTrabaja: nothing,
      save: nothing,
      repaint: nothing,
      kbEmbedEl: none,
      parseKbTaskText: none,
      refreshKbAgentPills: nothing,
      kbTrasEscribir: nothing,
      kbCuraTarjetasPendientes: nothing,
      pendingLineCheck: none,
    },
    cards: { kbEnRevision: no, religaLineasDelVigilante: nothing, resumenSinMotivo: (summary) => summary },
    managerView: {
      showList: (list) => cannot(`abrir «${list}»`),
      scheduleRenderZuvBoard: nothing,
    },
    share: {
      shareOf: none,
      shareModal: () => cannot('compartir chats'),
      shareProject: async () => cannot('compartir espacios de trabajo'),
      shareInfoModal: nothing,
      shareRenamePush: nothing,
      dropSharesFor: nothing,
      folderMoved: nothing,
    },
    telegram: { openWindow: () => cannot('conectar con Telegram') },
    updates: { holdsInput: no },
    web: { zuvWebTrack: nothing },
  } satisfies Omit<Neighbours, 'shortcuts' | 'subtaskModel' | 'tasks' | 'turnContext' | 'turns'>,

  // board
  redrawBoardTexts: nothing,
  // loops
  adoptLoops: (_loops: Loop[]) => {},
};
