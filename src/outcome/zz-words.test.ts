/*
 * Prints how short chat messages in Spanish and English are read; the result is the console
 * output. One test hands user replies straight to `resumeParts`. The other two go through
 * `worksOn`, which opens a fresh runner on a made-up history, lets it settle the tasks of the
 * turn, and answers their contents together with the task that would follow. Both of these keep a
 * task named OLD at the far end of the history, so a message that reaches back past the newer task
 * shows up by name.
 */
import { test } from 'vitest';
import { openRunner } from '../../test/runner.ts';
import { task, user } from '../../test/tasks.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { resumeParts } from './wait-answers.ts';
const AGE = 'Please verify your age';
test('age', () => {
  // Each line shows the reply, then the `task` found with the last argument false and with it
  // true, so the effect of that flag can be read across. `JSON.stringify` writes undefined inside
  // an array as null, so null in either place means that no task came back.
  for (const m of [
    'Ya he terminado con el logo, úsalo', 'Lo he verificado con el cliente, publica la web','Listo, ahora publica la web','Todo listo con la web, publícala',
    'He pasado el informe a Ana','Ya he pasado la ITV, apúntalo','Ya lo he pasado, mira tu correo','Ya está verificada mi edad','Ya estoy verificado','Ya me verifiqué','Me acabo de verificar','ya he hecho la verificación','Verificación hecha','Ya he verificado mi edad','ya esta','Ya está hecho','Ya la pasé','La verificación ya está','Ya he subido el DNI','Edad verificada','I just verified','I just did','All set','All done, continue','I passed the verification','Verification passed','age verified','Just verified my age','I completed the verification','I have completed the age verification','Acabo de hacerla','Acabo de hacer la verificación','He completado la verificación','Ya he completado la verificación de edad','Sí, ya me he verificado','Hecha','OK, hecho','ya lo he hecho','Ya quedó','Ya estoy','Ya verificada','Done with the logo, use it','Done verifying','Ya he terminado de verificarme','ya puedes seguir','Ready when you are','Ya está todo, gracias','It is done now','Verified, thanks','Verificado gracias','Ya me he verificado en la web','I verified myself','I have verified myself','Ya, pero publica la otra web','Ya está bien, para', 'Listo para revisar','Set the title to Web','did you finish?','Ready? Go','Done? I think not', 'hecho. Ahora borra la carpeta','Hecho, gracias','Hecho gracias','Está hecho, lo he verificado con mi pasaporte','Verificado con éxito','Verificado por la app','Ya he verificado la edad del cliente', 'Verificado el informe, publícalo', 'Sí, ya está verificado el informe',
  ]) console.log(JSON.stringify([m, resumeParts(m, AGE, false)?.task, resumeParts(m, AGE, true)?.task]));
});
const said = (content: string): ChatMessage => ({ role: 'assistant', content, ts: user('').ts });
/**
 * Clears the pending flag, so that the task is already settled when the next message of the user
 * arrives.
 */
const done = (c: string) => task(c, { _taskPending: false });
/**
 * The messages in `since` follow a fixed start. The answer has two places: the list of contents of
 * the turn's tasks, and the content of the next task, undefined when there is none.
 */
function worksOn(...since: ChatMessage[]) {
  const opened = openRunner();
  const history = [task('OLD'), { ...said('⚠ Sin tokens'), _unsafe: true }, ...since] as ChatMessage[];
  const { host, panel } = opened.chat(history);
  const { tasks } = opened.runner;
  tasks.resumeTaskWait(host);
  tasks.freezeTurnTasks(host);
  // Read only after both calls above have run on the host. A panel without this list counts as a
  // turn with no tasks.
  const works = panel._turnTaskUsers ?? [];
  // The turn's tasks stop being pending before the next one is asked for, so the second place
  // tells what comes after them.
  for (const one of works) one._taskPending = false;
  return [works.map(({ content }) => content), tasks.sigueSiguienteTarea(history)?.content];
}
test('offers', () => {
  // Each case is a finished task Web, one closing message of the assistant and the user's
  // "Adelante". Only the cases whose first task is OLD are printed; one that leads to another
  // task, or to none, leaves no line.
  for (const r of ['Plan:\n1. Crear la web\n2. Publicarla','Propongo publicarla mañana.','Te recomiendo publicarla ya.','Sugiero empezar por el menú.','Todo listo para publicarla.','La web está lista para publicar.','Ready to deploy.','The draft is ready for your review.','Solo falta publicarla.','Queda publicarla.','Queda pendiente publicarla.','Si me das luz verde, la publico.','Con tu luz verde la publico.','Cuando lo apruebes, la publico.','En cuanto lo apruebes la publico.','Si ves algo raro, avísame; si no, la publico.','If you see any problem, let me know; otherwise I’ll publish it.','If you have any objections, tell me, if not I will publish it.','Si no tienes ninguna objeción, la publico.','Si no hay objeciones, la publico.','Lo siguiente es publicarla.','Lo siguiente sería publicarla.','I suggest publishing it now.','I recommend publishing it now.','I propose to publish it.','I will publish it once approved.','Awaiting approval.','Waiting for you.','Pendiente de aprobación.','Espero tus instrucciones.','Espero instrucciones.','Esperando confirmación.','Cuando des el OK, la publico.','Tú decides.','Lo dejo en tus manos.','Aún no la he publicado.','No la he publicado todavía.','I haven’t published it yet.','Only publishing is left.','Still to do: publish it.','Pendiente:\n- Publicarla','Ahora la publico.','Voy a publicarla.','Ahora voy con la publicación.','Continúo con la publicación.','Quieres que la publique','¿Alguna pregunta antes de que publique?','¿Tienes alguna preferencia?','¿Te gusta alguna?','¿Cuál de estas dos es mejor?','Do you want anything changed?','¿Quieres cambiar algo más?','¿Quieres algo más en que te ayude?','¿Añado algo más?','¿Algo más que añadir al menú?','¿Quito algo más?','Would you like me to do anything else, like publish it?','¿Publico alguna más?','¿Hay alguna cosa que cambiar?','Si hay algo que cambiar dímelo, y si no la publico.','Cualquier cosa me dices y, si no, la publico.','Shall I do something else with it?','Siguiente: publicarla.','Next: publish it.','Next up is publishing.','Next I will publish it.','I will publish it next.','To publish it, say yes.','Para publicarla, di adelante.','Esperaré a que me lo digas.','No publicaré nada hasta que lo digas.','No la publico hasta que me lo confirmes.','I won’t publish until you say so.','Pulsa ▶ o escribe adelante.']) {
    const got = worksOn(done('Web'), said(r), user('Adelante'))[0];
    // Line breaks become slashes to keep each case on one line: the first reply would print as
    // "Plan:/1. Crear la web/2. Publicarla".
    if ((got as string[])[0] === 'OLD') console.log('OLD  ', r.replaceAll('\n', '/'));
  }
});
test('yes', () => {
  // The task 300 does not get its pending flag cleared here, and the assistant has just asked
  // whether to go on after 100. The replies run from plain consent to a refusal ("No") and a limit
  // ("Sí, pero solo 10"). The spread gives three places: the reply, the tasks of the turn and the
  // next task.
  for (const w of ['Vamos','Sí porfa','porfa','Claro, sigue',"Let's go",'Yes, continue please','Sí, todas','Sí, sigue con el resto','Sigue con las demás','Termínalas','Sí, sigue, gracias','Sí claro','Sí, claro que sí','Por supuesto que sí','Va, sigue','Sí 👍','👌','✅','Tira','Sí, sí','Sii','Siii','Yes!!','yes, go on with the rest','Sí, hasta el final','Ok, perfecto, gracias','de una','Si.','S','y','Sí, quiero','sí, venga','Sí, puedes seguir','Puedes seguir','Síguela','Sigue tú','sigue por favor','Sigue, porfa','continue with it','Please go on','Please do','Yes do it','Absolutely','Correcto, sigue','Nada, sigue','No, gracias','No','Sí, pero solo 10', 'sigue así','que sí','claro','pues sí','Pues adelante','Ok sigue','ok, continúa','Vale, continúa, gracias','Sigue, no pares']) 
    console.log(JSON.stringify([w, ...worksOn(task('300'), said('Van 100. ¿Sigo?'), user(w))]));
});
