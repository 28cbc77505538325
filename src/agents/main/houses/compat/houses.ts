// The houses whose models run on the Claude CLI, and what is known of each.
import type { Provider } from '../../../../accounts/records.ts';

export type CompatProvider = Extract<Provider, 'kimi' | 'glm' | 'minimax' | 'qwen'>;

export interface CompatHouse {
  name: string;
  maker: string;
  /** The only computers that its key may go to. */
  hosts: string[];
  /** Whether the CLI is given `--effort`. */
  effort: boolean;
}

export const COMPAT: Record<CompatProvider, CompatHouse> = {
  kimi: { name: 'Kimi', maker: 'Moonshot AI', hosts: ['api.kimi.com', 'api.moonshot.ai'], effort: true },
  glm: { name: 'GLM', maker: 'Z.ai (Zhipu AI)', hosts: ['api.z.ai', 'open.bigmodel.cn'], effort: true },
  minimax: { name: 'MiniMax', maker: 'MiniMax', hosts: ['api.minimax.io'], effort: true },
  qwen: { name: 'Qwen', maker: 'Alibaba (Qwen)', hosts: ['dashscope-intl.aliyuncs.com'], effort: false },
};

/** The one endpoint that a MiniMax key may go to, and the same for Qwen. Only their bridges talk to them. */
export const MINIMAX_BASE = `https://${COMPAT.minimax.hosts[0]}/anthropic`;
export const QWEN_DESTINO = `https://${COMPAT.qwen.hosts[0]}/compatible-mode/v1`;

export const isCompatProvider = (name: string | undefined): name is CompatProvider =>
  name !== undefined && Object.hasOwn(COMPAT, name);

/** How long the CLI, and so its bridge, waits for an answer. */
export const ANSWER_WAIT = 3_000_000;

export const USABLE_KEY = /^[\x21-\x7e]{16,8192}$/;

/** A house's own id of a model. */
export const ID = /^[A-Za-z0-9][\w.-]{0,99}$/;
