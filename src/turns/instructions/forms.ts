// The directives that several texts teach, as agents are shown them. Who keeps to one subject learns more keys of it.

export const PRIVILEGED_RUN = '@@ZUV:privileged_run:<BASE64 {"command","cwd"?,"mode"?}>@@';

export const KANBAN_ADD = {
  forAll: '@@ZUV:kanban_add:<BASE64 {"title","content"?,"workspaceName"?,"priority"?}>@@',
  forManager: '@@ZUV:kanban_add:<BASE64 {"title","content","workspaceName"?,"priority":"none|low|med|high|urgent"?}>@@',
};

export const LOOP_CREATE = {
  forAll: '@@ZUV:loop_create:<BASE64 {"name","task","stopWhen","intervalMin"?,"workspace"?}>@@',
  forLoopAgent: '@@ZUV:loop_create:<BASE64 {"name","task","stopWhen","intervalMin"?,"gate"?,"workspace"?}>@@',
};

export const LOOP_UPDATE = {
  forAll: '@@ZUV:loop_update:<BASE64 {"name","id"?,"workspace"?,"task"?,"intervalMin"?,"enabled"?,"newName"?}>@@',
  forLoopAgent:
    '@@ZUV:loop_update:<BASE64 {"name","id"?,"task"?,"stopWhen"?,"gate"?,"intervalMin"?,"enabled"?,"newName"?}>@@',
};
