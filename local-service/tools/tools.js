/* What the pages that show the shared controls have in common. They run beside a service with CONTROL=1 only. */

async function control(operation, value) {
  const answer = await fetch(`/control/${operation}`, {
    method: 'POST',
    headers: {'Content-Type': 'application/json'},
    body: JSON.stringify(value),
  });
  return answer.json();
}

/** A fresh session of the service's staff. */
export async function signIn(role) {
  const api = createApi('admin');
  api.saveSession(await control('signInStaff', {role}));
  return api;
}

/** One who pays privately and one whose employer pays. */
export async function passengers() {
  const grants = ['+359888000001', '+359888000002'].map(phone => control('signIn', {phone}));
  return (await Promise.all(grants)).map(({user}) => user);
}

/** Shows what a control answers, or why it refuses. */
export function tell(answer) {
  const line = document.querySelector('output');
  try {
    line.textContent = JSON.stringify(typeof answer === 'function' ? answer() : answer, null, 2);
  } catch (refusal) {
    line.textContent = refusal.message;
  }
}
