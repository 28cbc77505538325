export interface InstructionTexts {
  ZUV_CLI_SYSTEM: string;
  ZUV_MANAGER_SYSTEM: string;
}
