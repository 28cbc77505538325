export { skillInboxCheck } from './received.ts';
export { shareSkillModal as skillModal } from './share-skill-modal.ts';
