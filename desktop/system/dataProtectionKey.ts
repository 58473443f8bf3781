import { powerShell, runCommand } from "./command.ts";

/** Stores the key in the registry, encrypted so that only this Windows account can read it. */
const readOrCreateKey = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Security
$place = 'HKCU:\\Software\\' + $env:KEY_APPLICATION
$name = 'StringEncryptionKey'
if (!(Test-Path $place)) { [void](New-Item $place) }
$stored = (Get-Item $place).GetValue($name)
if ($stored) {
  $key = [Security.Cryptography.ProtectedData]::Unprotect($stored, $null, 'CurrentUser')
} else {
  $key = New-Object byte[] 32
  [Security.Cryptography.RandomNumberGenerator]::Create().GetBytes($key)
  $stored = [Security.Cryptography.ProtectedData]::Protect($key, $null, 'CurrentUser')
  [void](New-ItemProperty $place -Name $name -PropertyType Binary -Value $stored)
}
[Convert]::ToBase64String($key)`;

/**
 * PowerShell alone can take half a minute on a computer that has just booted. The host doesn't wait for that: it starts
 * without the key and gets it later.
 */
const LIMIT_MS = 5 * 60_000;

/** Returns the application's key, protected by Windows for this user. The first call creates it. */
export async function dataProtectionKey(application: string): Promise<Buffer> {
  const result = await runCommand(powerShell(readOrCreateKey, { KEY_APPLICATION: application }), LIMIT_MS);
  if (result?.code !== 0) throw new Error("Windows did not give the key");
  return Buffer.from(result.output, "base64");
}
