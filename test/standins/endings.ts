// How failed runs of the real `claude` and `codex` have ended, and what that means for their tasks.

export type Meaning =
  /** It goes on being tried, and so does whatever nobody knows. */
  | 'passing'
  /** Nobody was reached. It goes on being tried, too. */
  | 'offline'
  | 'limit'
  | 'session'
  /** The provider would refuse the same again. */
  | 'lasting'
  /** The model is not there: the page has its own steps for that. */
  | 'model'
  /** Lasting, unless the run had gone on in a session that may hold the file. */
  | 'file'
  /** Lasting for a run that had begun anew and done nothing. After any other, a new one gets by with less. */
  | 'full';

/** The codes of its result, and `notice`, that of the conversation. */
export const CLAUDE_ENDINGS: [meaning: Meaning, result: string, codes: Record<string, string | number>][] = [
  [
    'passing',
    'API Error: 529 Overloaded. This is a server-side issue, usually temporary — try again in a moment. If it persists, check your inference gateway (gateway.invalid).',
    { notice: 'server_error', api_error_status: 529 },
  ],
  [
    'passing',
    'API Error: Server is temporarily limiting requests (not your usage limit) · Number of request tokens has exceeded your per-minute rate limit',
    { notice: 'rate_limit', api_error_status: 429 },
  ],
  [
    'passing',
    'API Error: 500 Internal server error. This is a server-side issue, usually temporary — try again in a moment. If it persists, check your inference gateway (gateway.invalid).',
    { notice: 'server_error', api_error_status: 500 },
  ],
  [
    'passing',
    'API Error: API returned an empty or malformed response (HTTP 200) — check for a proxy or gateway intercepting the request. Response: content-type event-stream, body is an event stream (the non-streaming request was answered with a stream), 753 bytes, request-i',
    { notice: 'unknown', api_error: 'unexpected_response' },
  ],
  [
    'passing',
    'API Error: 400 due to tool use concurrency issues.',
    { notice: 'invalid_request', api_error: 'tool_history_mismatch', api_error_status: 400 },
  ],
  [
    'passing',
    'API Error: 400 messages.1.content.0: `thinking` or `redacted_thinking` blocks in the latest assistant message cannot be modified.',
    { notice: 'unknown', api_error_status: 400 },
  ],
  ['passing', 'API Error: 499 Something odd', { notice: 'unknown', api_error_status: 499 }],
  [
    'offline',
    "API Error: Can't reach the API server — check your internet or DNS (EAI_AGAIN)",
    { notice: 'server_error', api_error: 'connection_failed' },
  ],
  [
    'offline',
    'API Error: Connection refused — a firewall or proxy may be blocking it (ECONNREFUSED)',
    { notice: 'server_error', api_error: 'connection_failed' },
  ],
  [
    'offline',
    "API Error: Unable to connect to API: Self-signed certificate detected (DEPTH_ZERO_SELF_SIGNED_CERT). The certificate comes from an authority Claude Code doesn't trust, usually a TLS-inspecting corporate proxy or a gateway signed by a private CA: set NODE_EXTRA_CA_CERTS to that CA bundle, or add it to the system certificate store",
    { notice: 'server_error', api_error: 'tls_untrusted_ca' },
  ],
  [
    'limit',
    "You've hit your weekly limit · resets Dec 30, 8:13am (UTC)",
    { notice: 'rate_limit', api_error: 'usage_limit_reached', api_error_status: 429 },
  ],
  [
    'limit',
    "You've hit your Opus limit · resets Dec 30, 8:13am (UTC)",
    { notice: 'rate_limit', api_error: 'usage_limit_reached', api_error_status: 429 },
  ],
  [
    'limit',
    "You've hit your org's monthly spend limit · ask your admin to raise it at https://claude.ai/admin-settings/usage · your 5-hour limit resets 8:13am (UTC)",
    { notice: 'rate_limit', api_error: 'usage_limit_reached', api_error_status: 429 },
  ],
  [
    'limit',
    "You're out of usage credits · resets Dec 30, 8:13am (UTC)",
    { notice: 'rate_limit', api_error: 'usage_limit_reached', api_error_status: 429 },
  ],
  [
    'limit',
    "You've hit your 5-hour limit · resets 8:13am (UTC)",
    { notice: 'rate_limit', api_error: 'long_context_credits_required', api_error_status: 429 },
  ],
  [
    'limit',
    "You've hit your 5-hour limit · resets 8:13am (UTC)",
    { notice: 'rate_limit', api_error: 'usage_limit_reached', api_error_status: 429 },
  ],
  [
    'limit',
    'API Error: 400 You have reached your specified API usage limits. You will regain access on 2027-01-01 at 00:00 UTC.',
    { notice: 'unknown', api_error_status: 400 },
  ],
  [
    'session',
    'Failed to authenticate: OAuth token revoked. Log in again.',
    { notice: 'authentication_failed', api_error: 'token_revoked', api_error_status: 403 },
  ],
  [
    'lasting',
    "Claude Code can't use your Claude subscription, usually because your plan has ended or a payment is past due · Pay or renew at https://claude.ai/settings/billing (if you just paid, try again shortly)",
    { notice: 'oauth_org_not_allowed', api_error_status: 403 },
  ],
  [
    'lasting',
    'API Error: Usage credits required for 1M context · turn on usage credits at https://claude.ai/settings/usage?from=cc_cli_limit_message (they take effect in a new session), or use --model to switch to standard context',
    { notice: 'rate_limit', api_error: 'long_context_credits_required', api_error_status: 429 },
  ],
  [
    'lasting',
    'API Error: Usage credits required for 1M context · turn on usage credits at https://claude.ai/settings/usage?from=cc_cli_limit_message (they take effect in a new session), or use --model to switch to standard context',
    { api_error_status: 429 },
  ],
  ['lasting', 'Credit balance is too low', { notice: 'billing_error', api_error_status: 400 }],
  [
    'lasting',
    "API Error: Opus 5.5's safeguards flagged this message (https://www.anthropic.com/legal/aup). This sometimes happens with safe, normal conversations. Claude Code can't respond to this message with Opus 5.5.",
    { notice: 'invalid_request', stop_reason: 'refusal' },
  ],
  [
    'lasting',
    'API Error: 403 Your account does not have access to Claude Code. Please contact your organization administrator.',
    { notice: 'authentication_failed', api_error: 'request_forbidden', api_error_status: 403 },
  ],
  [
    'lasting',
    'API Error: 403 Request not allowed',
    { notice: 'authentication_failed', api_error: 'request_forbidden', api_error_status: 403 },
  ],
  [
    'lasting',
    'API Error: 400 Output blocked by content filtering policy',
    { notice: 'unknown', api_error_status: 400 },
  ],
  ['lasting', 'API Error: 400 This organization has been disabled.', { notice: 'unknown', api_error_status: 400 }],
  ['lasting', 'API Error: 410 model retired', { notice: 'unknown', api_error_status: 410 }],
  ['lasting', 'API Error: 402 Your trial has ended.', { notice: 'unknown', api_error_status: 402 }],
  [
    'lasting',
    'API Error: 403 Your plan does not include access to this model.',
    { notice: 'authentication_failed', api_error: 'request_forbidden', api_error_status: 403 },
  ],
  ['lasting', 'API Error: 400 Your subscription payment is past due.', { notice: 'unknown', api_error_status: 400 }],
  [
    'model',
    "There's an issue with the selected model (claude-opus-5-5). It may not exist or you may not have access to it. Run --model to pick a different model.",
    { notice: 'model_not_found', api_error_status: 404 },
  ],
  [
    'file',
    'Image was too large. Try resizing the image or using a different approach.',
    { notice: 'invalid_request', api_error: 'image_too_large', api_error_status: 400, terminal_reason: 'image_error' },
  ],
  [
    'file',
    'API Error: an image in the conversation could not be processed and was removed. Re-read the file with a different approach if you still need it.',
    { notice: 'invalid_request', api_error: 'media_removed', api_error_status: 400, terminal_reason: 'image_error' },
  ],
  [
    'file',
    'The PDF file was not valid. Try converting it to text first (e.g., pdftotext).',
    { notice: 'invalid_request', api_error: 'pdf_invalid', api_error_status: 400, terminal_reason: 'image_error' },
  ],
  [
    'file',
    'PDF is password protected. Try using a CLI tool to extract or convert the PDF.',
    {
      notice: 'invalid_request',
      api_error: 'pdf_password_protected',
      api_error_status: 400,
      terminal_reason: 'image_error',
    },
  ],
  [
    'full',
    'Prompt is too long · automatic compaction failed: summarization produced empty response',
    { notice: 'invalid_request', terminal_reason: 'blocking_limit' },
  ],
  [
    'full',
    'Request too large (max 32MB). Accumulated images and attachments in the conversation pushed the request over the limit. Remove older images or compact the conversation.',
    {
      notice: 'invalid_request',
      api_error: 'request_too_large',
      api_error_status: 413,
      terminal_reason: 'image_error',
    },
  ],
  [
    'full',
    'API Error: The model has reached its context window limit.',
    { notice: 'max_output_tokens', api_error: 'max_output_tokens' },
  ],
  [
    'full',
    "API Error: Claude's response exceeded the 128000 output token maximum. To configure this behavior, set the CLAUDE_CODE_MAX_OUTPUT_TOKENS environment variable.",
    { notice: 'max_output_tokens', api_error: 'max_output_tokens' },
  ],
];

/**
 * Here the message is all there is to go by, with no codes beside it, and neither a status nor a
 * single word settles the meaning. A 403 is `passing` when Cloudflare blocks the access and
 * `lasting` when the workspace is disabled. A rate limit passes, a usage limit is a `limit`, and
 * an exceeded quota lasts. The three limits differ in what they tell about the end: a full date, a
 * time alone, or just `later`. Some messages are plain sentences, others JSON with the text under
 * `error.message` or `detail`. A bad image counts as `lasting` here, not as `file`.
 */
export const CODEX_ENDINGS: [meaning: Meaning, message: string][] = [
  ['passing', 'rate limit exceeded: Rate limit reached for gpt-5.5. Please try again in 1.2s.'],
  ['passing', 'Selected model is at capacity. Please try a different model.'],
  ['offline', 'workspace routing discovery failed'],
  [
    'limit',
    'You’ve hit your usage limit. Upgrade to Pro (https://chatgpt.com/explore/pro), visit https://chatgpt.com/settings/usage to purchase more credits or try again at Dec 31st, 2026 6:13 AM.',
  ],
  [
    'limit',
    'You’ve hit your usage limit. To get more access now, send a request to your admin or try again at 8:13 AM.',
  ],
  [
    'limit',
    'You’ve hit your usage limit. Visit https://chatgpt.com/settings/usage to purchase more credits or try again later.',
  ],
  [
    'session',
    'Your access token could not be refreshed because your refresh token was revoked. Please log out and sign in again.',
  ],
  ['lasting', 'Your workspace is out of credits. Ask your workspace owner to refill in order to continue.'],
  ['lasting', 'Quota exceeded. Check your plan and billing details.'],
  ['lasting', 'To use Codex with your ChatGPT plan, upgrade to Plus: https://chatgpt.com/explore/plus.'],
  ['lasting', 'This request has been flagged for possible cybersecurity risk.'],
  [
    'passing',
    'Access blocked by Cloudflare. This usually happens when connecting from a restricted region (status 403 Forbidden), url: http://127.0.0.1:41133/v1/responses, cf-ray: abc-MAD',
  ],
  ['lasting', '{"error":{"message":"Invalid image","type":"invalid_request_error"}}'],
  [
    'lasting',
    'This content was flagged for possible cybersecurity risk. If this seems wrong, try rephrasing your request.',
  ],
  [
    'lasting',
    'unexpected status 402 Payment Required: {"detail":{"code":"deactivated_workspace"}}, url: http://127.0.0.1:42031/v1/responses',
  ],
  ['lasting', 'Invalid image in your last message. Please remove it and try again.'],
  ['lasting', 'Invalid prompt: your prompt was flagged as potentially violating our usage policy.'],
  [
    'lasting',
    `{"error":{"message":"Invalid value: 'xhigh'. Supported values are: 'low', 'medium', and 'high'.","type":"invalid_request_error","param":null,"code":null}}`,
  ],
  [
    'lasting',
    `{"error":{"message":"Unsupported value: 'max' is not supported with the 'gpt-5.5' model.","type":"invalid_request_error","param":null,"code":"unsupported_value"}}`,
  ],
  [
    'lasting',
    'unexpected status 403 Forbidden: {"detail":"Workspace access disabled."}, url: http://127.0.0.1:38539/v1/responses',
  ],
  ['lasting', 'stream disconnected before completion: Incomplete response returned, reason: content_filter'],
  ['model', `{"detail":"The 'gpt-5.5' model is not supported when using Codex with a ChatGPT account."}`],
  [
    'model',
    `{"detail":"The 'gpt-5.5' model requires a newer version of Codex. Please upgrade to the latest app or CLI and try again."}`,
  ],
  ['model', "The model 'gpt-5.5' does not exist or you do not have access to it."],
  [
    'full',
    "Codex ran out of room in the model's context window. Start a new thread or clear earlier history before retrying.",
  ],
];
