// The field that a browser's file is meant for: the mirror marks it, and the page then pastes into it.

/** Fields whose paste takes files. */
export const TAKES_FILES = '#zuvAsk, #kbEdContent, .loop-form-task, .loop-form-stop, .panel textarea';

/** The mark, an attribute. It serves once. */
export const UPLOAD_TICKET = 'data-zuv-upload-ticket';
