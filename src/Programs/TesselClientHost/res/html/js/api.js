// The two ways to reach the program: the local REST API (docs/local-api.md) and the engine commands.

const HOST = 'http://localhost';

/** A failure whose message is a plain sentence of the API, fit to be shown. */
export class ApiError extends Error {}

function form(fields) {
  return Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
    .join('&');
}

async function post(url, body) {
  const response = await fetch(url, { method: 'POST', body });
  const answer = JSON.parse(await response.text());
  if (answer.error) throw new ApiError(answer.error);
  return answer;
}

/** Runs "service/command" of the local REST API. */
export function api(command, fields = {}) {
  return post(`${HOST}/tesselapi/${command}`, form(fields));
}

/** Runs a command whose member `list` comes in portions, and puts them together. */
export async function apiList(command, list) {
  const answer = await api(command);
  while (answer[list].length < answer.count) {
    const portion = (await api(command, { from: answer[list].length }))[list];
    if (!portion.length) break;
    answer[list].push(...portion);
  }
  return answer;
}

/** Runs an engine command that takes form fields. */
export function engine(command, fields = {}) {
  return post(`${HOST}/engineapi/${command}`, form(fields));
}

/** Runs an engine command that takes a JSON object. */
export function engineWithJson(command, object) {
  return post(`${HOST}/engineapi/${command}`, JSON.stringify(object));
}

/** Opens a web address in the user's browser. The page itself stays where it is. */
export function openInBrowser(address) {
  if (/^(ext)?https?:\/\//.test(address)) location.href = address.replace(/^http/, 'exthttp');
}
