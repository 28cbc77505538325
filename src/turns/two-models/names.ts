import { nombreClaudeCorto } from '../../agents/model-names.ts';

/** The model's bare name, as the model selector shows it: "claude-opus-4-8" is "Opus 4.8". */
export function claudeDisplayName(model: string | undefined): string {
  return model?.startsWith('claude') ? nombreClaudeCorto(model) : 'Claude';
}
